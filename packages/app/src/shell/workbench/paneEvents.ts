import { isOpenSpecDetail } from "../../composer/spec/specRequests";
import type { WorkbenchPane } from "../../context-panel/panel/requests";
import { translate } from "../../i18n/translate";
import { readKnowledgeServicePageRequest } from "../../knowledge/credentials/servicePage";
import {
  isOpenWorkflowDetail,
  readOpenChangesEvent,
  readOpenDetailRequest,
  renumberSubagentTarget,
  validateSubagentTarget,
} from "../../state/paneRequests";
import { resolveSubagentTargetRequest, sessionOfTarget } from "../../thread/models/tasks/subagents";
import { openExternalLink } from "../../util/bridge";
import { onPageEvent, type PageEventName } from "../../util/pageEvents";
import type { ShellContext } from "../navigation/shellContext";
import type { Overlays } from "../overlays/overlays";
import type { Workbench } from "./workbench";

const PANE_EVENTS: readonly (readonly [PageEventName, WorkbenchPane])[] = [
  ["ostrel:open-files", "files"],
  ["ostrel:open-tasks", "tasks"],
  ["ostrel:open-todos", "todos"],
  ["ostrel:open-terminal", "terminal"],
  ["ostrel:open-browser", "browser"],
];

/** The workbench skips numbers below the last one that it saw, so they are given here and not by the sender. */
let subagentRequests = 0;

/** Opens in the workbench what other views ask for. What they send may be anything: it is checked first. */
export function startPaneEvents(context: ShellContext, workbench: Workbench, overlays: Overlays): () => void {
  const { directory, state, runtime, bridge } = context;
  const isShown = (place: { readonly directory?: unknown; readonly sessionID?: unknown }) =>
    place.directory === directory &&
    typeof place.sessionID === "string" &&
    place.sessionID === state.getSnapshot().selectedSessionID;

  const openSubagent = (detail: unknown) => {
    const target = validateSubagentTarget(detail);
    const { selectedSessionID } = state.getSnapshot();
    const instance = runtime.store.get().instances[directory];
    if (!target || !selectedSessionID || !instance) return;
    const sessionID = sessionOfTarget(instance.parts, target, selectedSessionID);
    subagentRequests += 1;
    const resolution = resolveSubagentTargetRequest({
      directory,
      hydrated: instance.hydrated[sessionID] === true,
      messages: instance.messages[sessionID] ?? [],
      partsByMessageID: instance.parts,
      target: renumberSubagentTarget(target, subagentRequests),
    });
    if (resolution.kind !== "invalid") workbench.openSubagent(resolution.target, resolution.kind === "pending");
  };

  const stops = [
    ...PANE_EVENTS.map(([name, pane]) => onPageEvent(name, () => workbench.openPane(pane))),
    onPageEvent("ostrel:open-diff", (detail) => {
      const result = readOpenChangesEvent(detail);
      if (result.kind === "legacy") workbench.openPane("diff");
      else if (result.kind === "request") workbench.openPane("diff", result.request);
    }),
    onPageEvent("ostrel:open-detail", (detail) => {
      const target = readOpenDetailRequest(detail);
      if (!target) return;
      workbench.patch({ previewError: undefined });
      workbench.openDetail(target);
    }),
    onPageEvent("ostrel:open-subagent", openSubagent),
    onPageEvent("ostrel:open-workflow", (detail) => {
      if (isOpenWorkflowDetail(detail) && isShown(detail)) workbench.openWorkflow(detail);
    }),
    onPageEvent("ostrel:open-spec", (detail) => {
      if (isOpenSpecDetail(detail) && isShown(detail)) workbench.openSpec(detail.sessionID, detail.changePath);
    }),
    onPageEvent("ostrel:open-knowledge-nexil", (detail) => {
      const url = readKnowledgeServicePageRequest(detail);
      if (!url) return;
      openExternalLink(url).catch(() => overlays.patch({ knowledgeError: translate("shell.nexilOpenFailed") }));
    }),
    bridge?.onBrowserUseOpenRequested?.(({ browserID, sessionID }) => {
      const { view, selectedSessionID } = state.getSnapshot();
      if (view === "work" && sessionID === selectedSessionID) workbench.openBrowserUse(browserID);
    }),
    bridge?.onBrowserUseSessionCheck?.(({ sessionID }) => {
      const { view, selectedSessionID } = state.getSnapshot();
      return view === "work" && sessionID === selectedSessionID;
    }),
  ];
  return () => {
    for (const stop of stops) stop?.();
  };
}
