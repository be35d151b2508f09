import type { PageEvents } from "../port";
import type { Session } from "./browser";
import type { Emitter } from "./emitter";

const CHECK_MS = 5000;
/** As long as Chromium itself waits, and so Electron: a busy page or machine isn't hung. */
const PATIENCE_MS = 15_000;

/**
 * Asks a page for a sign of life again and again. Emits "hung" when it gives none, and "responsive" when it does again.
 */
export async function watchHealth(session: Session, events: Emitter<PageEvents>): Promise<void> {
  let running = true;
  let crashed = false;
  /** An alert stops a page too, but waits for the user */
  let asking = false;
  void session.ended.then(() => {
    running = false;
  });
  session.on("Inspector.targetCrashed", () => {
    crashed = true;
  });
  session.on("Page.frameNavigated", () => {
    crashed = false;
  });
  session.on("Page.javascriptDialogOpening", () => {
    asking = true;
  });
  session.on("Page.javascriptDialogClosed", () => {
    asking = false;
  });
  while (running) {
    await new Promise((resolve) => setTimeout(resolve, CHECK_MS).unref());
    if (crashed || asking || !running) continue;
    let hung = false;
    const late = setTimeout(() => {
      hung = running && !crashed && !asking;
      if (hung) events.emit("hung");
    }, PATIENCE_MS);
    // Rejects when the page has gone or navigated meanwhile: either way it isn't hung.
    await session.send("Runtime.evaluate", { expression: "1" }).catch(() => {});
    clearTimeout(late);
    if (hung && running) events.emit("responsive");
  }
}
