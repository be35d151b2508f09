/** The start of the built application with the stand-in, beside a bare browser's. */
import { once } from "node:events";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { WebSocket } from "ws";
import { newUser, openFirstProject, sendPrompt, type User } from "../e2e/application";
import { openStaticPage } from "./bare-window";
import { type BenchRow, median, row } from "./rows";

const LAUNCHES = 25;
const POLL_MS = 10;

export async function run(): Promise<BenchRow[]> {
  const user = newUser();
  try {
    const app = await user.start();
    try {
      const page = await openFirstProject(app, user.project("tidewatch", { "README.md": "# Tidewatch\n" }));
      await sendPrompt(page, "read README.md");
      await page.getByTestId("turn-activity-toggle").waitFor();
    } finally {
      await app.stop();
    }
    return await measureLaunch(user);
  } finally {
    user.remove();
  }
}

/** Runs in the page: clicks "resume" and then the composer as soon as each can be used, and gives both times. */
const WALK = `(async () => {
  const times = [];
  for (const selector of ["[data-testid=home-resume]", "[data-testid=composer-input][contenteditable=true]"]) {
    let element;
    while (!element || element.closest("[inert]")) {
      await new Promise(requestAnimationFrame);
      element = document.querySelector(selector);
    }
    times.push(Date.now());
    element.click();
  }
  return times;
})()`;

/** Over a bare connection: a test driver's watching of requests and scripts would slow the start that it measures. */
async function walkToComposer(address: string): Promise<number[]> {
  const list = `http://${new URL(address).host}/json/list`;
  type Target = { url: string; webSocketDebuggerUrl: string };
  let page: Target | undefined;
  while (!page) {
    await sleep(POLL_MS);
    const targets = (await (await fetch(list)).json()) as Target[];
    page = targets.find(({ url }) => url.startsWith("file:"));
  }
  const socket = new WebSocket(page.webSocketDebuggerUrl);
  try {
    await once(socket, "open");
    for (let id = 1; ; id += 1) {
      const params = { expression: WALK, awaitPromise: true, returnByValue: true };
      socket.send(JSON.stringify({ id, method: "Runtime.evaluate", params }));
      const [reply] = await once(socket, "message");
      const times: number[] | undefined = JSON.parse(String(reply)).result?.result?.value;
      if (times) return times; // else it ran in the blank page before the application's
      await sleep(POLL_MS);
    }
  } finally {
    socket.close();
  }
}

/** A launch lands on the home view: the way to the composer leads through its "resume", pressed as soon as it shows. */
async function measureLaunch(user: User): Promise<BenchRow[]> {
  const staticPage = await openStaticPage(user.folder);
  const times = { bare: [] as number[], home: [] as number[], composer: [] as number[] };
  try {
    const profile = join(user.folder, "bare");
    await staticPage.timeBareWindow(profile); // the application's profile isn't new either
    for (let round = 0; round < LAUNCHES; round += 1) {
      times.bare.push(await staticPage.timeBareWindow(profile));
      const started = Date.now();
      const launched = user.launch();
      try {
        const [home = Number.NaN, composer = Number.NaN] = await walkToComposer(await launched.address());
        times.home.push(home - started);
        times.composer.push(composer - started);
      } finally {
        await launched.stop();
      }
    }
  } finally {
    staticPage.close();
  }
  return [
    row("a bare Chromium window, launch to its static page", median(times.bare), "ms"),
    row("launch to the home view", median(times.home), "ms"),
    row("launch to the composer of the last conversation", median(times.composer), "ms"),
    // 1.9 on slow machines: a fast one speeds up the bare window most
    row("launch to the composer, times the bare window", median(times.composer) / median(times.bare), "×", 3),
  ];
}
