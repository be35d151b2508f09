import path from "node:path";
import { fitFileName } from "@ostrel/protocol/text";
import type { Download, SaveQuestion, Shell } from "@ostrel/shell/port";
import { NOTICE_TEXTS } from "../util/texts";

export function createDownloadRules(parts: {
  readonly shell: Pick<Shell, "app" | "system" | "notifications">;
  /** Is the guest's tab the visible one of the conversation on screen? */
  readonly isGuestCurrent: (guestID: number) => boolean;
}) {
  const { shell } = parts;

  /** Only what the user (or the agent, on the visible tab) asked for is saved, and only where the user says. */
  function questionForDownload(item: Download): SaveQuestion | null {
    if (!item.gesture || !parts.isGuestCurrent(item.guest)) return null;
    const name = browserDownloadFilename(item.name);
    item.done.then(
      ({ completed, cancelled, path: saved }) => {
        if (!cancelled) reportDownload(completed, saved, name);
      },
      () => reportDownload(false, "", name),
    );
    return {
      title: NOTICE_TEXTS.downloadTitle,
      button: NOTICE_TEXTS.save,
      path: path.join(shell.app.folders.downloads, name),
    };
  }

  function reportDownload(completed: boolean, saved: string, name: string): void {
    try {
      shell.notifications?.show({
        title: completed ? NOTICE_TEXTS.downloadDone : NOTICE_TEXTS.downloadFailed,
        body: saved ? browserDownloadFilename(saved) : name,
        clicked() {
          if (completed && saved) shell.system.reveal(saved);
        },
      });
    } catch (error) {
      console.error("download notification failed:", error);
    }
  }

  return { download: questionForDownload };
}

/** A suggested name as every file system takes it, without any folder. */
export function browserDownloadFilename(value: unknown): string {
  const name = path.posix
    .basename(String(value ?? "").replaceAll("\\", "/"))
    .replace(/[<>:/\\|?*"\u0000-\u001f\u007f]/g, "_")
    .trim();
  return name === "" || name === "." || name === ".." ? "download" : fitFileName(name);
}
