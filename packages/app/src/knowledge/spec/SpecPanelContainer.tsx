import type { MessagePart } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useRecords, useRuntime, useRuntimeSelector, useSessionStructureRevision } from "../../runtime/provider/hooks";
import { readKnowledgeProjectName } from "../../state/knowledgeProjectNames";
import { dispatchOpenDetail } from "../../state/paneRequests";
import { partsOf } from "../../thread/models/records";
import { useStoreValue } from "../../ui/hooks";
import { Notice } from "../../ui/Notice";
import { getDesktopBridge } from "../../util/bridge";
import { onPageEvent } from "../../util/pageEvents";
import { joinWorkspacePath } from "../../util/paths";
import { useKnowledgeAccount } from "../link/useKnowledgeAccount";
import { createArchivedSelectionResolver } from "./archivedSelection";
import { specChangeTitle } from "./changes";
import { readPublicationTarget } from "./document";
import { createSpecPanel, type SpecPanelRequest } from "./panel";
import { SpecActionConfirmDialog } from "./SpecActionConfirmDialog";
import { SpecPanel } from "./SpecPanel";
import type { SpecPublication } from "./SpecSections";

export interface SpecPanelContainerProps {
  readonly directory: string;
  readonly sessionID?: string | undefined;
  readonly active: boolean;
  readonly request?: SpecPanelRequest | undefined;
}

const EDITING_TOOLS = ["spec", "write", "edit", "apply_patch"];

/** A finished call that may have changed the documents. */
function editMark(part: MessagePart): string | undefined {
  if (part.type !== "tool" || part.state.status !== "completed" || !EDITING_TOOLS.includes(part.tool)) return undefined;
  return `${part.id}:${part.state.time.end}`;
}

/** The publication of the change's knowledge, as far as the account may ask for it. */
function usePublication(directory: string, target: string | null): SpecPublication | undefined {
  const { summary } = useKnowledgeAccount(target !== null && getDesktopBridge()?.knowledge !== undefined);
  const profile = summary?.profile;
  if (target === null || !summary || !profile?.endpoint || !profile.actor.id) return undefined;
  const { endpoint, actor } = profile;
  const projectName = readKnowledgeProjectName({ endpoint, actorID: actor.id, projectId: target }, "");
  const { accountVersion } = summary;
  return {
    directory,
    projectId: target,
    endpoint,
    actorID: actor.id,
    accountVersion,
    ...(projectName && { projectName }),
  };
}

/** The panel's tab of spec changes. */
export function SpecPanelContainer({ directory, sessionID = "", active, request }: SpecPanelContainerProps) {
  const runtime = useRuntime();
  const isGoalActive = useRuntimeSelector(
    ({ instances }) => instances[directory]?.goals[sessionID]?.status === "active",
    [directory, sessionID],
  );
  const goalRef = useRef(isGoalActive);
  goalRef.current = isGoalActive;
  const panel = useMemo(
    () => createSpecPanel({ files: runtime.api, directory, sessionID, isGoalActive: () => goalRef.current }),
    [runtime, directory, sessionID],
  );
  const state = useStoreValue(panel);
  const { selectedID, detail, confirmation, busy, error, actionError } = state;
  const own = request?.directory === directory && request.sessionID === sessionID ? request : undefined;

  useLayoutEffect(() => panel.follow(own), [panel, own]);

  const [resolveArchived] = useState(createArchivedSelectionResolver);
  const { edits, archivedPath } = useRecords(
    useSessionStructureRevision(directory, active ? sessionID : ""),
    ({ instances }) => {
      const instance = instances[directory];
      const messages = instance?.messages[sessionID];
      if (!active || !instance || !messages) return { edits: "" };
      const { parts } = instance;
      const marks = messages.flatMap(({ id }) => partsOf(parts, id).map(editMark)).filter(Boolean);
      const reverted = instance.sessions.find(({ id }) => id === sessionID)?.revert?.messageID;
      return {
        edits: [...marks, reverted].join(" "),
        archivedPath: resolveArchived({ directory, sessionID, selectedPath: selectedID, messages, parts }),
      };
    },
    [directory, sessionID, selectedID, active, resolveArchived],
  );

  const [refreshes, setRefreshes] = useState(0);
  const refresh = useCallback(() => setRefreshes((count) => count + 1), []);
  useEffect(() => {
    const onChanged = (value: unknown) => {
      const named = asPlainRecord(value)?.["directory"];
      if (named === undefined || named === directory) refresh();
    };
    const stops = [
      onPageEvent("ostrel:project-spec-changed", onChanged),
      onPageEvent("ostrel:knowledge-publication-refresh", onChanged),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [directory, refresh]);

  // Another selection, a refresh, edits of the agent and their undoing each have the files read again.
  useEffect(() => {
    if (active) void panel.load(archivedPath);
  }, [panel, active, selectedID, refreshes, edits, archivedPath]);
  useEffect(() => panel.dispose, [panel]);

  const publication = usePublication(directory, active && detail ? readPublicationTarget(detail.knowledge) : null);
  const openFile = (path: string) => {
    const root = detail && `${detail.ref.path}/`;
    const segments = path.split("/");
    if (!root || !path.startsWith(root) || segments.some((segment) => segment === "." || segment === "..")) return;
    dispatchOpenDetail({
      kind: "file",
      scope: "workspace",
      relativePath: path,
      absolutePath: joinWorkspacePath(directory, path),
      name: segments.at(-1) ?? path,
      mime: "text/markdown",
      ...(sessionID && { sessionID }),
    });
  };
  const actionText = actionError && translate(actionError);
  return (
    <>
      {state.archiveWarning && <Notice title={translate(state.archiveWarning)} />}
      <SpecPanel
        changes={state.changes}
        others={state.others}
        selectedID={selectedID}
        detail={detail}
        loading={state.loading}
        error={
          error && (
            <>
              {translate(error.text)} {error.path && <code>{error.path}</code>}
            </>
          )
        }
        actionError={isGoalActive ? translate("wb.spec.goalActive") : actionText}
        actionsDisabled={sessionID === "" || isGoalActive || busy}
        knowledgePublication={publication}
        onSelect={panel.choose}
        onRefresh={refresh}
        onOpenFile={openFile}
        onPrepareAction={panel.prepare}
      />
      {confirmation && (
        <SpecActionConfirmDialog
          title={specChangeTitle(confirmation.detail)}
          action={confirmation.kind}
          busy={busy}
          confirmDisabled={confirmation.stale || isGoalActive || !detail || state.loading}
          error={actionText}
          onCancel={panel.cancel}
          onConfirm={panel.confirm}
        />
      )}
    </>
  );
}
