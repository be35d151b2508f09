import type { SessionInfo } from "@ostrel/protocol/engine";
import type { MessageKey } from "../../i18n/catalogue";
import { requestFailureText } from "../../i18n/requestFailures";
import { translate } from "../../i18n/translate";
import { ensureMessageLoaded } from "../../runtime/history/loadMessage";
import { forkErrorKey, forkSession, nextNumberedSessionTitle } from "../../session/actions/capabilityClient";
import { copySessionPrefsToFork, forkError, resolveForkTarget } from "../../session/actions/fork";
import { markSessionActivity } from "../../session/lists/activity";
import { getRevertMessageID } from "../../thread/models/revertPoint";
import { mayHaveHappened } from "../../util/engineHttp";
import { isEquivalentPath } from "../../util/paths";
import { giveTitle } from "./sessionActions";
import type { SessionNavigation } from "./sessionNavigation";
import type { ShellContext } from "./shellContext";
import type { ForkReceipt } from "./shellPage";

export interface QuickForkParts {
  /** `isMade`: the copy exists, and the next try only opens it. */
  readonly showError: (text: string | undefined, isMade?: boolean) => void;
}

function failureText(error: unknown, receipt: ForkReceipt | undefined, unexplained: MessageKey): string {
  const known = forkErrorKey(error);
  if (known) return translate(known);
  if (receipt?.createdSessionID) {
    const detail = translate("conversation.notice.retryExistingFork");
    return translate("conversation.history.forkOpenFailed", { detail });
  }
  return receipt?.uncertain ? translate("fork.uncertain") : requestFailureText(error, translate(unexplained));
}

interface QuickForkOptions {
  /** Copies up to the end of this message's turn; without it the whole conversation. */
  readonly messageID?: string;
  readonly showError?: QuickForkParts["showError"];
  /** What the alert says when the reason isn't known. */
  readonly unexplained?: MessageKey;
}

/**
 * Copies a conversation, whole or up to a turn, and shows the copy. Rejects when that fails; the reason has then been
 * shown in an alert, or where the caller has a better place for it, unless the user has gone elsewhere.
 */
export type QuickFork = (directory: string, sessionID: string, options?: QuickForkOptions) => Promise<void>;

export function createQuickFork(
  context: ShellContext,
  navigation: SessionNavigation,
  parts: QuickForkParts,
): QuickFork {
  const { page, runtime, storage } = context;
  const { transport, api, actions, store } = runtime;

  /** Returns nothing if the user has gone elsewhere meanwhile. */
  const createFork = async (
    directory: string,
    sessionID: string,
    messageID: string | undefined,
    receipts: { readonly key: string; readonly intent: number },
  ): Promise<SessionInfo | undefined> => {
    // The sidebar also lists conversations of projects that this window hasn't opened yet.
    await actions.hydrateInstance(directory);
    // The timeline names turns that lie further back than the page has read.
    if (messageID) await ensureMessageLoaded(runtime, directory, sessionID, messageID);
    const { session, target } = resolveForkTarget(runtime, directory, sessionID, messageID);
    const latest = await api.getSession(directory, sessionID);
    const isUnchanged =
      latest.id === sessionID &&
      isEquivalentPath(latest.directory, directory) &&
      getRevertMessageID(latest) === getRevertMessageID(session);
    if (!isUnchanged) throw forkError("fork.historyChanged");
    if (!page.isNavigationIntentCurrent(receipts.intent)) return undefined;
    const receipt: ForkReceipt = { uncertain: true };
    page.forkReceipts.set(receipts.key, receipt);
    const boundary = target.kind === "boundary" ? target.messageID : undefined;
    const fork = await forkSession(transport, directory, sessionID, boundary).catch((error: unknown) => {
      if (!mayHaveHappened(error)) page.forkReceipts.delete(receipts.key);
      throw error;
    });
    if (fork.id === sessionID) throw forkError("fork.error");
    receipt.createdSessionID = fork.id;
    receipt.uncertain = false;
    takeUp(directory, session, fork);
    return fork;
  };

  /** Gives the copy a title and settings of its own. */
  const takeUp = (directory: string, source: SessionInfo, fork: SessionInfo) => {
    const titles = (store.get().instances[directory]?.sessions ?? []).map(({ title }) => title);
    actions.upsertSession(directory, fork);
    // When that fails, it keeps the engine's title.
    giveTitle(runtime, directory, fork.id, nextNumberedSessionTitle(source.title, titles)).catch(() => {});
    copySessionPrefsToFork(storage, source.id, fork.id);
    markSessionActivity(directory, fork.id);
  };

  /** Returns false if the user has gone elsewhere: the copy then waits in the list. */
  const show = async (
    directory: string,
    forkID: string,
    isWanted: () => boolean,
    onPublished: (generation: number) => void,
  ): Promise<boolean> => {
    if (!isWanted()) return false;
    await actions.hydrateSession(directory, forkID);
    if (!isWanted()) return false;
    const failure = store.get().instances[directory]?.hydrationErrors[forkID];
    if (failure) throw failure.cause;
    const generation = navigation.publish(directory, forkID);
    onPublished(generation);
    if (await navigation.navigateToSession(directory, forkID, generation)) return true;
    page.cancelSessionNavigation(generation);
    throw new Error("fork navigation failed");
  };

  return async (directory, sessionID, options = {}) => {
    const { messageID, showError = parts.showError, unexplained = "fork.error" } = options;
    if (!page.beginQuickFork()) return;
    const key = JSON.stringify([directory, sessionID, messageID ?? null]);
    let intent = page.beginNavigationIntent();
    parts.showError(undefined);
    showError(undefined);
    try {
      const receipt = page.forkReceipts.get(key);
      if (receipt?.uncertain) throw forkError("fork.uncertain");
      const forkID =
        receipt?.createdSessionID ?? (await createFork(directory, sessionID, messageID, { key, intent }))?.id;
      if (!forkID) return;
      const isWanted = () => page.isNavigationIntentCurrent(intent);
      const isShown = await show(directory, forkID, isWanted, (generation) => {
        intent = generation;
      });
      if (isShown) page.forkReceipts.delete(key);
    } catch (error) {
      if (page.isNavigationIntentCurrent(intent)) {
        const receipt = page.forkReceipts.get(key);
        showError(failureText(error, receipt, unexplained), receipt?.createdSessionID !== undefined);
      }
      throw error;
    } finally {
      page.endQuickFork();
    }
  };
}
