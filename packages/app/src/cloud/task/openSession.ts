import { sendPageEvent } from "../../util/pageEvents";

/** Asks the shell to show a local conversation. */
export function openLocalSession(directory: string, sessionID: string): void {
  sendPageEvent("ostrel:cloud-open-session", { directory, sessionID });
}
