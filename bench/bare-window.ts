/** The yardstick of every start: a Chromium window that shows a static page. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { findBrowser } from "../packages/shell/src/chromium/find.mjs";

/** Writes a page into `folder` that reports when it has been painted. */
export async function openStaticPage(folder: string) {
  const server = createServer((_request, response) => response.writeHead(204).end());
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  const file = join(folder, "page.html");
  writeFileSync(
    file,
    `<!doctype html><title>Bench</title><h1>Bench</h1><script>
      requestAnimationFrame(() => requestAnimationFrame(() => { new Image().src = "http://127.0.0.1:${port}/painted"; }));
    </script>`,
  );
  const url = pathToFileURL(file).href;
  const nextPaint = () => once(server, "request");
  return {
    url,
    nextPaint,
    /** Milliseconds from the launch of a browser with this profile folder to the page's paint. */
    async timeBareWindow(profile: string): Promise<number> {
      const sandbox = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
      const display = process.env["DISPLAY"] ? [`--app=${url}`] : ["--headless=new", url];
      const started = performance.now();
      // The pipe is only there to end the browser, which quits when it closes.
      const browser = spawn(
        findBrowser() ?? "chromium",
        [
          `--user-data-dir=${profile}`,
          "--no-first-run",
          "--test-type",
          "--remote-debugging-pipe",
          ...sandbox,
          ...display,
        ],
        { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"] },
      );
      const ended = once(browser, "exit");
      await nextPaint();
      const took = performance.now() - started;
      browser.stdio[3]?.destroy();
      await ended;
      return took;
    },
    close: () => server.close(),
  };
}
