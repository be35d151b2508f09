import type { GalaxyArrangeReply, GalaxyArrangeRequest } from "../engine/arrange";

const FAILED = "整理未完成，请重试";

/** Arranges in a worker of its own. Returns the function that ends it early: `onDone` isn't called then. */
export function startGalaxyArrange(
  request: GalaxyArrangeRequest,
  onDone: (reply: GalaxyArrangeReply) => void,
): () => void {
  let worker: Worker | undefined;
  let isDone = false;
  const stop = () => {
    isDone = true;
    worker?.terminate();
  };
  const finish = (reply: GalaxyArrangeReply) => {
    if (isDone) return;
    stop();
    onDone(reply);
  };
  // Inline: a page from a file may start no worker from another file.
  import("../engine/arrange.worker?worker&inline")
    .then(({ default: ArrangeWorker }) => {
      if (isDone) return;
      worker = new ArrangeWorker({ name: "galaxy-arrange" });
      worker.addEventListener("message", ({ data }: MessageEvent<GalaxyArrangeReply>) => finish(data));
      worker.addEventListener("error", () => finish({ error: FAILED }));
      worker.addEventListener("messageerror", () => finish({ error: "整理结果无法读取，请重试" }));
      worker.postMessage(request);
    })
    .catch(() => finish({ error: FAILED }));
  return stop;
}
