import type { MessageInfo } from "@ostrel/protocol/engine";
import { type RefObject, useEffect } from "react";
import type { EngineRuntime } from "../../runtime/core/engineRuntime";
import { useRuntime } from "../../runtime/provider/hooks";
import { requireRevisionTracker } from "../../runtime/revision/revisionTracker";
import { partsOf, saysSomething } from "../../thread/models/records";
import { createFrameCoalescer } from "../../util/frames";
import { isPageActive } from "../../util/visibility";
import { sessionContextOf } from "./attention";
import { getAttentionStore } from "./attentionStore";
import { deriveSessionOutcome } from "./sessionOutcome";

/**
 * An outcome is read when the end of its answer stands on the screen of a window that the user works in. The view marks
 * each rendered reply with what it has rendered, so that an old picture of it doesn't count.
 */

export function renderedOutcomeMarker(
  message: MessageInfo | undefined,
  contentRevision: string | number,
): string | undefined {
  const completed = message?.time.completed;
  if (message?.role !== "assistant" || !Number.isFinite(completed)) return undefined;
  const kind = message.error ? "error" : message.finish === "stop" ? "done" : undefined;
  return kind && JSON.stringify([kind, message.id, completed, contentRevision]);
}

function isRenderedOutcomeMarker(marker: unknown, expected: string | undefined): boolean {
  return expected !== undefined && marker === expected;
}

/** The message that has to be seen. Nothing for an outcome that no message shows, such as the result of a run. */
function messageToRead(outcomeID: string): { readonly kind: "done" | "error"; readonly messageID: string } | undefined {
  const [kind, subject]: unknown[] = JSON.parse(outcomeID);
  if (kind === "done" && typeof subject === "string") return { kind, messageID: subject };
  const failure: unknown = kind === "error" && Array.isArray(subject) && subject.length === 1 ? subject[0] : undefined;
  if (typeof failure !== "string" || !failure.startsWith("message:")) return undefined;
  return { kind: "error", messageID: failure.slice("message:".length) };
}

function markVisibleOutcome(
  runtime: EngineRuntime,
  container: HTMLElement,
  directory: string,
  sessionID: string,
): void {
  if (!isPageActive() || container.closest('[inert], [aria-hidden="true"]')) return;
  const context = sessionContextOf(runtime, directory, sessionID);
  const { ready, outcomeID } = deriveSessionOutcome(context);
  const subject = ready && outcomeID !== undefined ? messageToRead(outcomeID) : undefined;
  if (!subject) return;
  const messages = context.instance?.messages[sessionID] ?? [];
  const end = messages.findIndex(({ id }) => id === subject.messageID) + 1;
  // The agent may have called tools after its answer: then the reply that ended the turn is empty.
  const last = messages.findLastIndex(
    ({ id, error }, at) => at < end && (error || partsOf(context.instance?.parts, id).some(saysSomething)),
  );
  const message = messages[last];
  const element = message && findOutcomeElement(container, subject.kind, message, messages.slice(last, end));
  if (!element || !isEndVisible(container, element)) return;
  const tracker = requireRevisionTracker(runtime);
  const epoch = tracker.contentCacheEpoch(runtime.store.version);
  const revision = `${epoch}:${tracker.messageContentRevision(directory, sessionID, message.id)}`;
  const expected = renderedOutcomeMarker({ ...message, finish: "stop" }, revision);
  if (message.role === "assistant" && !showsMarker(element, expected)) return;
  getAttentionStore(runtime)?.markRead(directory, sessionID, outcomeID);
}

/** Its end must be seen: the failure, the answer's last words, or the last row of what came without words. */
function findOutcomeElement(
  container: HTMLElement,
  kind: "done" | "error",
  message: MessageInfo,
  turn: readonly MessageInfo[],
): HTMLElement | undefined {
  const find = (selector: string) =>
    [...container.querySelectorAll<HTMLElement>(selector)].filter(
      (element) => element.getBoundingClientRect().height > 0,
    );
  const rowOf = ({ id }: MessageInfo) => `.thread-message[data-source-message-ids~="${CSS.escape(id)}"]`;
  const id = CSS.escape(message.id);
  if (kind === "error") return find(`[data-error-message-id="${id}"] [data-error-state="terminal"]`).at(-1);
  // After the prompt nothing was said: the agent has only worked.
  if (message.role === "user") return find(turn.map(rowOf).join()).at(-1);
  const words = find(`[data-source-message-id="${id}"] .prose, [data-message-id="${id}"] .prose`);
  return words.findLast(({ textContent }) => textContent.trim() !== "") ?? find(rowOf(message)).at(-1);
}

function showsMarker(element: HTMLElement, expected: string | undefined): boolean {
  const text = element.closest("[data-rendered-session-outcomes]")?.getAttribute("data-rendered-session-outcomes");
  try {
    const markers: unknown = JSON.parse(text ?? "[]");
    return Array.isArray(markers) && markers.some((marker) => isRenderedOutcomeMarker(marker, expected));
  } catch {
    return false;
  }
}

function isEndVisible(container: HTMLElement, element: HTMLElement): boolean {
  const view = container.getBoundingClientRect();
  const { left, right, bottom } = element.getBoundingClientRect();
  return (
    view.width > 0 &&
    view.height > 0 &&
    bottom > Math.max(view.top, 0) &&
    bottom <= Math.min(view.bottom, innerHeight) + 1 &&
    right > view.left &&
    left < view.right &&
    element.checkVisibility({ visibilityProperty: true, opacityProperty: true })
  );
}

/** Marks the session's outcome as read once its end can be seen in the container. */
export function useOutcomeReadReceipt(
  containerRef: RefObject<HTMLElement | null>,
  directory: string,
  sessionID: string | undefined,
  enabled: boolean,
): void {
  const runtime = useRuntime();
  useEffect(() => {
    const container = containerRef.current;
    if (!enabled || !container || !sessionID) return;
    const frames = createFrameCoalescer(() => markVisibleOutcome(runtime, container, directory, sessionID));
    const content = new MutationObserver((changes) => {
      // Not for a `transform`: something that turns would have the view measured in each frame.
      if (changes.some(({ attributeName }) => attributeName !== "transform")) frames.request();
    });
    content.observe(container, { childList: true, subtree: true, characterData: true, attributes: true });
    const stopStore = getAttentionStore(runtime)?.subscribe(frames.request);
    container.addEventListener("scroll", frames.request, { passive: true });
    for (const type of ["focus", "resize"]) window.addEventListener(type, frames.request);
    document.addEventListener("visibilitychange", frames.request);
    frames.request();
    return () => {
      content.disconnect();
      stopStore?.();
      container.removeEventListener("scroll", frames.request);
      for (const type of ["focus", "resize"]) window.removeEventListener(type, frames.request);
      document.removeEventListener("visibilitychange", frames.request);
      frames.dispose();
    };
  }, [runtime, containerRef, directory, sessionID, enabled]);
}
