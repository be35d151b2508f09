import { createWeatherWorker } from "./messageLoop";
import type { PageMessage } from "./protocol";

const handle = createWeatherWorker({ post: (message) => self.postMessage(message), close: () => self.close() });
self.addEventListener("message", ({ data }: MessageEvent<PageMessage>) => handle(data));
