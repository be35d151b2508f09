import { asPlainRecord } from "@ostrel/protocol/records";
import { translate } from "../../i18n/translate";
import { isWindowAt } from "../../runtime/workspace/currentWorkspace";
import { runForFrames } from "../../util/frames";
import { onPageEvent, type PageEventName, sendPageEvent } from "../../util/pageEvents";
import type { SessionNavigation } from "../navigation/sessionNavigation";
import type { ShellContext } from "../navigation/shellContext";
import type { Overlays } from "./overlays";

/** Coming from the home view, the composer's code may still be on its way. */
const COMPOSER_WAIT_FRAMES = 90;

interface KnowledgeShell {
  readonly context: ShellContext;
  readonly navigation: Pick<SessionNavigation, "setView">;
  readonly overlays: Overlays;
}

/** Leaves the market for the conversation, and hands its composer a request once it is there. */
function handToComposer(
  { context, navigation, overlays }: KnowledgeShell,
  name: PageEventName,
  request: object,
  onFailure: (why: "switched" | "refused") => void,
): void {
  const { directory, state } = context;
  const sessionID = state.getSnapshot().selectedSessionID;
  overlays.patch({ market: undefined, knowledgeError: undefined });
  navigation.setView("work");
  const stop = runForFrames(COMPOSER_WAIT_FRAMES, (frame) => {
    if (frame === 0) return; // the market gives the focus back first
    // If no conversation was selected, the workspace opens its last one by itself: that is the right one.
    const isSameSession = sessionID === null || state.getSnapshot().selectedSessionID === sessionID;
    const isSame = isWindowAt(directory) && isSameSession;
    const detail = { directory, ...request, accepted: false };
    if (isSame) sendPageEvent(name, detail);
    if (isSame && !detail.accepted && frame < COMPOSER_WAIT_FRAMES - 1) return;
    stop();
    if (!detail.accepted) onFailure(isSame ? "refused" : "switched");
  });
}

export function chooseKnowledge(shell: KnowledgeShell): void {
  handToComposer(shell, "ostrel:workspace-knowledge-picker", {}, () =>
    shell.overlays.patch({ knowledgeError: translate("shell.knowledgeChooseTarget") }),
  );
}

/** Appends a text to the draft of the conversation. */
export function askKnowledge(shell: KnowledgeShell, sessionID: string, prompt: string): void {
  handToComposer(shell, "ostrel:knowledge-reference-draft", { sessionID, prompt }, (why) =>
    shell.overlays.patch({
      knowledgeError: translate(why === "switched" ? "shell.knowledgeSwitched" : "shell.knowledgeNotReady"),
    }),
  );
}

/** Opens memory, knowledge settings and a workspace's knowledge when other views ask for them. */
export function startKnowledgeEvents(shell: KnowledgeShell): () => void {
  const { context, overlays } = shell;
  const stops = [
    onPageEvent("ostrel:open-memory", (detail) => {
      const trigger = asPlainRecord(detail)?.["trigger"];
      overlays.patch({ memory: { returnFocus: trigger instanceof HTMLElement ? trigger : null } });
    }),
    onPageEvent("ostrel:open-knowledge-settings", () => overlays.patch({ market: undefined, settings: "knowledge" })),
    onPageEvent("ostrel:open-workspace-knowledge", (detail) => {
      const named = asPlainRecord(detail)?.["directory"];
      const isShown = named === context.directory && isWindowAt(context.directory);
      if (isShown && context.state.getSnapshot().workspaceAvailable) {
        overlays.patch({ market: undefined, workspaceKnowledge: true });
      }
    }),
    onPageEvent("ostrel:use-knowledge", () => {
      overlays.patch({ settings: undefined });
      handToComposer(shell, "ostrel:workspace-knowledge-picker", {}, () => {}); // nobody waits for an answer
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
