import { ScrollText } from "lucide-react";
import type { ReactNode } from "react";
import { joinList } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import type { SpecAction } from "../../thread/models/specAction";
import { Button } from "../../ui/Button";
import { Select } from "../../ui/Choice";
import { Notice } from "../../ui/Notice";
import { Empty } from "../../ui/Progress";
import { RefreshButton } from "../RefreshButton";
import type { SpecChangeDetail, SpecChangeRef } from "./changes";
import { specPhaseLabel } from "./SpecChatCard";
import "./SpecPanel.css";
import {
  SpecContent,
  SpecFileList,
  SpecKnowledge,
  type SpecPublication,
  SpecRequirements,
  SpecTasks,
  SpecValidation,
} from "./SpecSections";

export interface SpecPanelProps {
  readonly changes: readonly SpecChangeRef[];
  /** Names of folders that can't be read as changes. */
  readonly others: readonly string[];
  readonly selectedID: string | undefined;
  readonly detail: SpecChangeDetail | undefined;
  readonly loading: boolean;
  readonly error?: ReactNode;
  readonly actionError?: string | undefined;
  readonly actionsDisabled: boolean;
  readonly knowledgePublication?: SpecPublication | undefined;
  readonly onSelect: (id: string) => void;
  readonly onRefresh: () => void;
  readonly onOpenFile: (path: string) => void;
  readonly onPrepareAction: (action: SpecAction["action"]) => void;
}

/** One change of the workspace: why, what, its requirements, tasks and state. */
export function SpecPanel(props: SpecPanelProps) {
  useLocale();
  const { changes, others, selectedID, loading, error, knowledgePublication, onSelect, onRefresh, onOpenFile } = props;
  const leftOut = translate("wb.spec.leftOut", { names: joinList(others) });
  const detail = props.detail?.ref.id === selectedID ? props.detail : undefined;
  return (
    <section className="spec-panel" aria-label={translate("wb.spec.panel")} data-testid="spec-panel">
      <header>
        <ScrollText className="i" />
        <h2 className="grow">{translate("wb.spec.title")}</h2>
        <RefreshButton label={translate("wb.spec.refresh")} disabled={loading} onClick={onRefresh} />
      </header>
      <Select
        label={translate("wb.spec.select")}
        value={changes.some(({ id }) => id === selectedID) ? (selectedID ?? "") : ""}
        disabled={changes.length === 0}
        options={[
          { value: "", label: translate("wb.spec.choose"), disabled: true },
          ...changes.map(({ id, slug, archived }) => ({
            value: id,
            label: archived ? translate("wb.spec.archivedPrefix") + slug : slug,
          })),
        ]}
        onChange={onSelect}
      />
      {others.length > 0 && (
        <p className="spec-others muted cut" title={leftOut}>
          {leftOut}
        </p>
      )}
      <div className="spec-body" aria-busy={loading}>
        {error ? (
          <Notice
            tone="error"
            title={translate("wb.spec.unreadable")}
            action={
              <Button size="s" disabled={loading} onClick={onRefresh}>
                {translate("wb.reread")}
              </Button>
            }
          >
            {error}
          </Notice>
        ) : detail ? (
          <>
            <div className="spec-heading">
              <h3>{detail.ref.slug}</h3>
              <span className="muted">{specPhaseLabel(detail.ref.archived ? "archived" : detail.overview.phase)}</span>
              {loading && <span className="muted">{translate("wb.refreshing")}</span>}
            </div>
            <SpecContent detail={detail} />
            <SpecRequirements detail={detail} />
            <SpecTasks detail={detail} />
            <SpecKnowledge detail={detail} publication={knowledgePublication} />
            <SpecFileList detail={detail} onOpenFile={onOpenFile} />
            <SpecValidation detail={detail} />
          </>
        ) : (
          <Empty
            title={translate(
              loading ? "wb.spec.loading" : changes.length === 0 ? "wb.spec.empty" : "wb.spec.chooseOne",
            )}
          >
            {!loading && changes.length === 0 ? translate("wb.spec.noDocuments") : undefined}
          </Empty>
        )}
      </div>
      {detail && !error && !detail.ref.archived && <SpecActions {...props} detail={detail} />}
    </section>
  );
}

function SpecActions(props: SpecPanelProps & { readonly detail: SpecChangeDetail }) {
  const { detail, loading, actionError, actionsDisabled, onPrepareAction } = props;
  const { phase, validation } = detail.overview;
  const primary = phase === "ready-to-archive" ? "archive" : phase === "apply" ? "implement" : "refine";
  const isDisabled = loading || actionsDisabled;
  return (
    <footer>
      {actionError && <p role="alert">{actionError}</p>}
      <Button
        tone="primary"
        disabled={isDisabled || (primary !== "refine" && validation.errors > 0)}
        onClick={() => onPrepareAction(primary)}
      >
        {translate(`wb.spec.${primary}`)}
      </Button>
      {primary !== "refine" && (
        <Button disabled={isDisabled} onClick={() => onPrepareAction("refine")}>
          {translate("wb.spec.refine")}
        </Button>
      )}
    </footer>
  );
}
