import { type GalaxyArrangeReply, type GalaxyArrangeRequest, runGalaxyArrange } from "./arrange";

/** Answers each request in turn. The page starts a worker for each command and ends it after the answer. */
self.addEventListener("message", ({ data }: MessageEvent<GalaxyArrangeRequest>) => {
  let reply: GalaxyArrangeReply;
  try {
    reply = { result: runGalaxyArrange(data) };
  } catch (error) {
    reply = { error: error instanceof Error ? error.message : "整理未完成" };
  }
  self.postMessage(reply);
});
