import { RotateCw, X } from "lucide-react";
import { useLayoutEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime, useSseState } from "../../runtime/provider/hooks";
import { Button } from "../../ui/Button";
import { useDismissibleLayer } from "../../ui/layers";
import { pathBaseName } from "../../util/paths";
import { type CatalogRow, getSessionCatalogLoader, type SessionCatalogSnapshot } from "../lists/catalogue";
import { useSessionOverviewSnapshots } from "../lists/overviewPoller";
import { listedTitle } from "../titles/autoTitle";
import "./ActiveOverviewPalette.css";
import { openNotificationSession } from "./openSession";
import { useOverviewGroups } from "./useOverviewGroups";

const PAGE_SIZE = 80;

export interface ActiveOverviewPaletteProps {
  readonly catalog: SessionCatalogSnapshot;
  readonly onClose: () => void;
  readonly onSelect: (directory: string, sessionID: string) => Promise<boolean>;
}

/** The conversations of all projects, by what they need from the user. Nothing opens it yet but the gallery. */
export function ActiveOverviewPalette({ catalog, onClose, onSelect }: ActiveOverviewPaletteProps) {
  useLocale();
  const runtime = useRuntime();
  const layerRef = useRef<HTMLDivElement>(null);
  const [revision, setRevision] = useState(0);
  const [limit, setLimit] = useState(PAGE_SIZE);
  const [hasFailed, setHasFailed] = useState(false);
  const { directories, loading, loaded, errors } = catalog;
  const snapshots = useSessionOverviewSnapshots(runtime, directories, useSseState() === "connected", revision);
  const groups = useOverviewGroups(runtime, catalog, snapshots);
  useDismissibleLayer({ open: true, layerRef, onDismiss: onClose });
  useLayoutEffect(() => {
    layerRef.current?.showPopover();
    layerRef.current?.focus();
  }, []);

  const total = directories.length;
  const read = directories.filter((directory) => snapshots.has(directory)).length;
  const rowCount = groups.reduce((sum, { rows }) => sum + rows.length, 0);
  const filled = new Set(groups.flatMap(({ rows }) => rows.map(({ directory }) => directory)));

  async function open({ directory, session }: CatalogRow): Promise<void> {
    setHasFailed(false);
    const isOpen = await openNotificationSession({
      notification: { id: "overview", directory, sessionID: session.id },
      getSessions: (asked) => runtime.store.get().instances[asked]?.sessions ?? [],
      hydrate: runtime.actions.hydrateInstance,
      navigate: onSelect,
      markRead: () => {},
    });
    if (isOpen) onClose();
    else setHasFailed(true);
  }

  return (
    <div
      ref={layerRef}
      popover="manual"
      role="dialog"
      tabIndex={-1}
      className="overview"
      data-testid="active-overview"
      data-shortcut-overlay="true"
      aria-label={translate("overview.title")}
    >
      <header>
        <h2>{translate("overview.title")}</h2>
        <Button
          icon
          tone="quiet"
          aria-label={translate("session.loadRetry")}
          tip={translate("session.loadRetry")}
          onClick={() => {
            setRevision(revision + 1);
            getSessionCatalogLoader(runtime).invalidate();
          }}
        >
          <RotateCw className="i" />
        </Button>
        <Button icon tone="quiet" aria-label={translate("common.close")} onClick={onClose}>
          <X className="i" />
        </Button>
      </header>
      <p>{translate("overview.coverage")}</p>
      <p role="status">
        {translate("overview.snapshotCoverage", { loaded: read, total, failed: Math.max(0, total - read) })}
      </p>
      {loading && <p>{translate("session.searchLoading", { loaded, total })}</p>}
      {errors.length > 0 && <p>{translate("session.searchErrors", { n: errors.length })}</p>}
      {hasFailed && <p role="alert">{translate("session.openFailed")}</p>}
      <div className="groups">
        {groups.map(({ category, rows }) => (
          <section key={category} data-category={category}>
            <h3>
              {translate(`overview.${category}`)}
              <span className="num">{rows.length}</span>
            </h3>
            {rows.slice(0, limit).map((row) => (
              <button
                key={`${row.directory}\0${row.session.id}`}
                type="button"
                className="overview-row"
                title={row.directory}
                onClick={() => void open(row)}
              >
                <span className="grow cut">{listedTitle(row.session, translate("home.untitledSession"))}</span>
                <span className="place cut">{row.projectName}</span>
              </button>
            ))}
          </section>
        ))}
        {rowCount > limit && (
          <Button tone="quiet" onClick={() => setLimit(limit + PAGE_SIZE)}>
            {translate("session.searchMore", { n: rowCount - limit })}
          </Button>
        )}
        {directories
          .filter((directory) => !filled.has(directory))
          .map((directory) => (
            <p key={directory} className="muted" title={directory}>
              {pathBaseName(directory)} · {translate("overview.unknown")}
            </p>
          ))}
      </div>
    </div>
  );
}
