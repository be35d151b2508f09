import { computeDiffHunks } from "../../thread/models/diffs";
import type { DiffHunkJob, DiffHunkReply } from "./hunkJobs";

/** Compares large texts away from the page's thread. */
self.addEventListener("message", ({ data }: MessageEvent<DiffHunkJob>) => {
  const { id, file, before, after } = data;
  let reply: DiffHunkReply;
  try {
    reply = { id, ok: true, hunks: computeDiffHunks(file, before, after) };
  } catch (error) {
    reply = { id, ok: false, error: error instanceof Error ? error.message : String(error) };
  }
  self.postMessage(reply);
});
