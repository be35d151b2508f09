import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Dialogs, Notifications } from "../port";
import type { Browser } from "./browser";

/** In the browser's profile: the port and the path at which it can be debugged */
const PORT_FILE = "DevToolsActivePort";

/** What a test can do that no page can. */
export interface ShellTest {
  /** Gives the focus to a page; null: to another program */
  focus(page: number | null): Promise<void>;
  /** Labels of the open menu */
  menu(): Promise<string[]>;
  /** Chooses in the open menu, else in the application menu; several labels lead into submenus */
  choose(...labels: string[]): Promise<void>;
  /** The answer to the next dialog, also to one that waits already */
  answer(next: string[] | string | boolean | null): Promise<void>;
  notes(): Promise<{ title: string; body: string }[]>;
  clickNote(index: number): Promise<void>;
  /** Closes a window as the user does */
  close(page: number): Promise<void>;
  /** Ends a page's process */
  crash(page: number): Promise<void>;
  /** Starts the application a second time */
  launchAgain(): Promise<void>;
}

/** The record for a process that isn't the host: `ask` takes each call there. */
export function shellTestOver(ask: (name: keyof ShellTest, values: unknown[]) => Promise<unknown>): ShellTest {
  // The host answers each call with what its own record of this type has given.
  const call =
    (name: keyof ShellTest) =>
    (...values: unknown[]) =>
      ask(name, values) as Promise<never>;
  return {
    focus: call("focus"),
    menu: call("menu"),
    choose: call("choose"),
    answer: call("answer"),
    notes: call("notes"),
    clickNote: call("clickNote"),
    close: call("close"),
    crash: call("crash"),
    launchAgain: call("launchAgain"),
  };
}

type Answer = Parameters<ShellTest["answer"]>[0];

/** Between the test and the host, over Node's channel. */
export type ToHost = { shellTest: keyof ShellTest; id: number; values: unknown[] };
export type FromHost =
  | { shellTest: "reply"; id: number; value?: unknown; error?: string }
  /** Where the browser, or the guests' browser, can be reached */
  | { shellTest: "address"; guests: boolean; address: string; pid: number }
  | { shellTest: "relaunch" };

export interface TestChannel {
  say(message: FromHost): void;
  /** Tells the test where it can reach a browser that has just been started with a debugging port */
  reportAddress(browser: Browser, profile: string, guests: boolean): Promise<void>;
  dialogs: Dialogs;
  notifications: Notifications;
}
interface Actions extends Omit<ShellTest, "answer" | "notes" | "clickNote"> {
  quit(): void;
}

/** When the test has died, the application has this time to end in its usual order. */
const QUIT_WAIT_MS = 10_000;

/** True only if the parent process has set the variable and holds Node's channel. */
export function isTestRun(env: NodeJS.ProcessEnv): boolean {
  return env["OSTREL_SHELL_TEST"] === "1" && process.send !== undefined;
}

export function openTestChannel({ quit, ...actions }: Actions): TestChannel {
  const answers: Answer[] = [];
  const questions: ((answer: Answer) => void)[] = [];
  const notes: Parameters<Notifications["show"]>[0][] = [];

  const ask = () =>
    new Promise<Answer>((resolve) => {
      const answer = answers.shift();
      if (answer === undefined) questions.push(resolve);
      else resolve(answer);
    });

  const all: ShellTest = {
    ...actions,
    async answer(next) {
      const question = questions.shift();
      if (question) question(next);
      else answers.push(next);
    },
    notes: async () => notes.map(({ title, body }) => ({ title, body })),
    async clickNote(index) {
      const [note] = notes.splice(index, 1);
      if (!note) throw new Error(`There is no notification ${index}`);
      note.ended?.();
      note.clicked?.();
    },
  };

  const say = (message: FromHost) => process.send?.(message);
  process.on("message", async (message: ToHost) => {
    if (typeof message !== "object" || message === null || !Object.hasOwn(all, message.shellTest)) return;
    const { shellTest: name, id, values } = message;
    try {
      const run: (...given: never[]) => Promise<unknown> = all[name];
      say({ shellTest: "reply", id, value: await run(...(values as never[])) });
    } catch (error) {
      say({ shellTest: "reply", id, error: error instanceof Error ? error.message : String(error) });
    }
  });
  process.on("disconnect", () => {
    quit();
    setTimeout(() => process.exit(1), QUIT_WAIT_MS).unref();
  });

  return {
    say,
    async reportAddress(browser, profile, guests) {
      const address = await debuggingAddress(browser, profile);
      if (address && browser.pid) say({ shellTest: "address", guests, address, pid: browser.pid });
    },
    dialogs: {
      async open() {
        const answer = await ask();
        return Array.isArray(answer) ? answer : typeof answer === "string" ? [answer] : [];
      },
      async save() {
        const answer = await ask();
        return typeof answer === "string" ? answer : null;
      },
      ask: async () => (await ask()) === true,
    },
    notifications: { show: (note) => void notes.push(note) },
  };
}

/** The browser writes its port and path into its profile a moment after it has started. */
async function debuggingAddress(browser: Browser, profile: string): Promise<string | null> {
  let running = true;
  void browser.ended.then(() => {
    running = false;
  });
  while (running) {
    const [port, path] = await readFile(join(profile, PORT_FILE), "utf8")
      .then((text) => text.split("\n"))
      .catch(() => []);
    if (port && path) return `ws://127.0.0.1:${port}${path}`;
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  return null;
}
