import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { parseArgs } from "node:util";
import type { Page } from "playwright-core";
import { type Application, newUser, type User } from "./application";

const GAUGE = `import { Ring } from "./ring";

export function level(series: Reading[]) {
  const window = new Ring(12);
  let level = series[0].level;
  for (const r of series) {
    level = mean(window.push(r.level));
  }
  return level;
}
`;

const SMOOTH = `import { gain } from "./gain";

export function smooth(series: Reading[], tau: number) {
  let { level, at: last } = series[0];
  return series.map((r) => {
    level += gain(r.at - last, tau) * (r.level - level);
    last = r.at;
    return level;
  });
}
`;

const ANSWER = `The old filter averaged the last twelve samples, so ten silent minutes weighed no more than ten seconds. The gain now follows the time between two readings:

$$\\alpha = 1 - e^{-\\Delta t / \\tau}$$

\`\`\`typescript
const gain = 1 - Math.exp(-(now - last) / tau);
level += gain * (reading - level);
\`\`\`

| Silence | Error before | Error now |
|---|--:|--:|
| 30 s | 0.8 cm | 0.7 cm |
| 10 min | 6.4 cm | 2.1 cm |`;

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    theme: { type: "string", default: "white" },
    lang: { type: "string", default: "en" },
    text: { type: "string", default: "14" },
    size: { type: "string", default: "1440x900" },
  },
});
const [view = "work", file = `${view.replace(/\W+/g, "-")}.png`] = positionals;
if (!["home", "work", "new"].includes(view) && !view.startsWith("#")) {
  console.error(`There is no view "${view}", only home, work and new, or an address that begins with "#".`);
  process.exit(1);
}
const [width = 1440, height = 900] = values.size.split("x").map(Number);

interface Scene {
  readonly projects: readonly string[];
  readonly conversation: string;
}

/** Three projects; in the first one a conversation that waits for a permission, with its changes not yet committed. */
async function makeScene(user: User, app: Application): Promise<Scene> {
  const files = { "README.md": "# Tidewatch\n", "src/river/gauge.ts": GAUGE, "src/smooth.ts": "export {};\n" };
  const projects = [
    user.project("tidewatch", files),
    user.project("harbor-map", { "README.md": "# Harbor map\n" }),
    user.project("field-notes", { "README.md": "# Field notes\n" }),
  ];
  const talk = async (directory: string, title: string, turns: readonly { text: string; steps: object[] }[]) => {
    const session = (await app.engine("POST", "/session", { directory, body: { title } })) as { id: string };
    for (const [index, { text, steps }] of turns.entries()) {
      await app.engine("POST", "/test/steps", { body: { steps, sessionID: session.id } });
      await app.engine("POST", `/session/${session.id}/prompt_async`, {
        directory,
        body: {
          agent: "build",
          messageID: `msg_${Date.now().toString(16).padStart(12, "0")}${String(index).padStart(14, "0")}`,
          parts: [{ type: "text", text }],
        },
      });
      if (index < turns.length - 1) await idle(app, directory, session.id);
    }
    return session.id;
  };
  const [tidewatch = "", harbor = "", notes = ""] = projects;
  await talk(notes, "Draft the release notes", [
    { text: "Draft the release notes", steps: [{ say: "Done.", cps: 0 }] },
  ]);
  await talk(harbor, "Import the 2024 survey", [{ text: "Import the survey", steps: [{ wait: 600_000 }] }]);
  const edit = (oldString: string, newString: string) => ({
    tool: "edit",
    input: { filePath: "src/river/gauge.ts", oldString, newString },
    ask: false,
  });
  const conversation = await talk(tidewatch, "Smooth gauge readings", [
    {
      text: "Readings from the harbour gauge drift whenever samples are missing. Find out why and fix it.",
      steps: [
        { tool: "read", input: { filePath: "src/river/gauge.ts" } },
        { say: ANSWER, cps: 0 },
      ],
    },
    {
      text: "Good. Use it for the river gauges too, then run the benchmark.",
      steps: [
        { tool: "read", input: { filePath: "src/river/gauge.ts" } },
        edit("new Ring(12)", "series[0].at"),
        edit("mean(window.push(r.level))", "level + gain(r.at - last, tau) * (r.level - level)"),
        { tool: "bash", input: { command: "npm run bench -- --gauge river" }, ask: true },
      ],
    },
  ]);
  writeFileSync(join(tidewatch, "src/smooth.ts"), SMOOTH);
  return { projects, conversation };
}

async function idle(app: Application, directory: string, session: string): Promise<void> {
  for (;;) {
    const states = (await app.engine("GET", "/session/status", { directory })) as Record<string, { type: string }>;
    if ((states[session]?.type ?? "idle") === "idle") return;
    await new Promise((resolve) => setTimeout(resolve, 30));
  }
}

/** The page's own memory: which projects there are, the language and the theme. */
async function furnish(page: Page, { projects }: Scene): Promise<void> {
  const size = Number(values.text);
  const stored = {
    "ostrel.locale": values.lang,
    "ostrel.settings": {
      version: 1,
      theme: values.theme,
      fontSize: "medium",
      autoScroll: true,
      notifications: true,
      ...(size !== 14 && { customFontSize: size, conversationFontSize: size }),
    },
    "ostrel.workspaces": projects,
    "ostrel.workspaces.code.v1": projects,
    "ostrel.workspaces.doc.v1": projects,
    "ostrel.projectTabs.v1": projects,
  };
  await page.evaluate((entries) => {
    for (const [key, value] of Object.entries(entries)) {
      localStorage.setItem(key, typeof value === "string" ? value : JSON.stringify(value));
    }
  }, stored);
}

async function show(page: Page, { projects, conversation }: Scene): Promise<void> {
  const project = encodeURIComponent(projects[0] ?? "");
  const routes: Record<string, string> = {
    home: `#/d/${project}`,
    work: `#/p/${project}/t/${conversation}`,
    new: `#/p/${project}`,
  };
  const address = new URL(page.url());
  address.hash = routes[view] ?? view;
  await page.evaluate((href) => history.replaceState(null, "", href), address.href);
  await page.reload();
  if (view === "home") await page.getByTestId("home-clock").waitFor();
  else await page.getByTestId("composer-input").waitFor();
  if (view === "new") {
    // At first the project's last conversation is on show.
    await page.getByTestId("approval-card").waitFor();
    await page.getByTestId("session-new").first().click();
    await page.getByTestId("new-session").waitFor();
  }
  if (view !== "work") return;
  await page.getByTestId("approval-card").waitFor();
  await page.evaluate(() =>
    window.dispatchEvent(new CustomEvent("ostrel:open-diff", { detail: { scope: "uncommitted" } })),
  );
  await page.getByTestId("commit-message").waitFor();
  // Changes far below the shown part aren't read, and have no such text.
  await page.locator(".diff-lines").first().waitFor();
  await page.waitForFunction(() => !document.querySelector(".diff-state.diff-expected"));
}

const user = newUser();
let app: Application | undefined;
try {
  app = await user.start();
  const page = await app.window();
  await page.setViewportSize({ width, height });
  const scene = await makeScene(user, app);
  await furnish(page, scene);
  await show(page, scene);
  await page.evaluate(() => document.fonts.ready);
  await page.waitForLoadState("networkidle", { timeout: 1_500 }).catch(() => {}); // the event stream never ends
  await page.screenshot({ path: file });
  console.log(file);
} finally {
  await app?.stop();
  user.remove();
}
