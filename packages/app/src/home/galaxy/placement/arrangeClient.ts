import type { GalaxyArrangeReply, GalaxyArrangeRequest } from "../engine/arrange";
// Inline: a page from a file may start no worker from another file.
import ArrangeWorker from "../engine/arrange.worker?worker&inline";

/** Arranges in a worker of its own. Returns the function that gives up; then nobody is called. */
export function startGalaxyArrange(
  request: GalaxyArrangeRequest,
  onDone: (reply: GalaxyArrangeReply) => void,
): () => void {
  const worker = new ArrangeWorker({ name: "galaxy-arrange" });
  let isDone = false;
  const finish = (reply: GalaxyArrangeReply) => {
    if (isDone) return;
    isDone = true;
    worker.terminate();
    onDone(reply);
  };
  worker.addEventListener("message", ({ data }: MessageEvent<GalaxyArrangeReply>) => finish(data));
  worker.addEventListener("error", () => finish({ error: "整理未完成，请重试" }));
  worker.addEventListener("messageerror", () => finish({ error: "整理结果无法读取，请重试" }));
  try {
    worker.postMessage(request);
  } catch (error) {
    isDone = true;
    worker.terminate();
    throw error;
  }
  return () => {
    isDone = true;
    worker.terminate();
  };
}
