/** The yardstick of streamed answers: a page with nothing else shows the same words from the same events. */
import { tmpdir } from "node:os";
import { chromium } from "playwright-core";
import { startEngine } from "../packages/engine/test/standin";
import { findBrowser } from "../packages/shell/src/chromium/find.mjs";
import { openMetrics } from "./metrics";

/** Follows the engine's events until the turn has ended, and draws its answer thirty times a second. */
const PAGE = `<!doctype html>
<div id="view" style="height: 100vh; overflow: auto"><p id="answer">Answer: </p></div>
<script>
  async function showTurn() {
    const reader = (await fetch("/global/event")).body.getReader();
    const decoder = new TextDecoder();
    let rest = "", text = "", shown = 0, timer;
    const draw = () => {
      timer = undefined;
      answer.firstChild.appendData(text.slice(shown));
      shown = text.length;
      view.scrollTop = view.scrollHeight;
    };
    for (;;) {
      const { value } = await reader.read();
      const frames = (rest + decoder.decode(value, { stream: true })).split("\\n\\n");
      rest = frames.pop();
      for (const frame of frames) {
        if (!frame.startsWith("data: ")) continue;
        const { type, properties } = JSON.parse(frame.slice("data: ".length)).payload;
        if (type === "session.idle") return;
        if (properties.delta) text = properties.part.text;
      }
      timer ??= setTimeout(draw, 33);
    }
  }
</script>`;

/** What the page's main thread spends on an answer that comes at this speed. */
export async function measureBareStream(say: string, cps: number): Promise<number> {
  const engine = await startEngine({ password: "" });
  const browser = await chromium.launch({ executablePath: findBrowser() ?? "chromium" });
  try {
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
    // The engine sends its events to its own pages only.
    await page.route("**/bare", (route) => route.fulfill({ contentType: "text/html", body: PAGE }));
    await page.goto(`${engine.url}/bare`);
    const { id } = await engine.seed(tmpdir(), 0);
    await engine.steps([{ say, cps }], id);
    const thread = await openMetrics(page);
    const before = await thread.readMs("TaskDuration");
    const connected = page.waitForResponse("**/global/event");
    const shown = page.evaluate("showTurn()");
    await connected;
    await engine.request("POST", `/session/${id}/prompt_async`, { body: { parts: [{ type: "text", text: "Go" }] } });
    await shown;
    return (await thread.readMs("TaskDuration")) - before;
  } finally {
    await browser.close();
    await engine.stop();
  }
}
