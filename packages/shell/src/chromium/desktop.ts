import { spawn, spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { dirname } from "node:path";
import type { Clipboard, Dialogs, Filter, Notifications, SaveQuestion, System, Theme, ThemeEvents } from "../port";
import { createEmitter } from "./emitter";
import { findOnPath } from "./find.mjs";
import type { ThemeReport } from "./page/channel";
import type { DrivenPage } from "./pages";
import { runProgram } from "./programs";

/** A program that still runs after this time has opened what it was given. */
const OPENED_AFTER_MS = 3000;
const PNG_START = Buffer.from([0x89, 0x50, 0x4e, 0x47]);

// ---- clipboard

/** Only a page can reach the clipboard, and only with the focus, which is therefore emulated. */
export function createClipboard(lastPage: () => DrivenPage | undefined): Clipboard {
  async function inPage(expression: string): Promise<unknown> {
    const page = lastPage();
    if (!page) throw new Error("The clipboard needs a window");
    const session = await page.session;
    await session.send("Emulation.setFocusEmulationEnabled", { enabled: true });
    try {
      return await page.runInOwnWorld(expression);
    } finally {
      session.tell("Emulation.setFocusEmulationEnabled", { enabled: false });
    }
  }
  return {
    read: async () => String(await inPage("navigator.clipboard.readText()")),
    write: async (text) => void (await inPage(`navigator.clipboard.writeText(${JSON.stringify(text)})`)),
  };
}

// ---- theme

export interface DrivenTheme extends Theme {
  /** The look that pages are told to have; null: the system's */
  readonly source: "light" | "dark" | null;
  note(report: ThemeReport): void;
}

export function createTheme(apply: (source: DrivenTheme["source"]) => void): DrivenTheme {
  const events = createEmitter<ThemeEvents>();
  let source: DrivenTheme["source"] = null;
  let last: ThemeReport | null = null;
  return {
    ...events,
    get source() {
      return source;
    },
    get dark() {
      return source ? source === "dark" : (last?.dark ?? false);
    },
    get highContrast() {
      return last?.highContrast ?? false;
    },
    get forcedColors() {
      return last?.forcedColors ?? false;
    },
    get reducedTransparency() {
      return last?.reducedTransparency ?? false;
    },
    setSource(next) {
      const before = source;
      source = next === "system" ? null : next;
      if (source === before) return;
      apply(source);
      events.emit("change");
    },
    note(report) {
      if (JSON.stringify(report) === JSON.stringify(last)) return;
      last = report;
      events.emit("change");
    },
  };
}

// ---- system

function openerOf(target: string): [program: string, args: string[]] {
  if (process.platform === "darwin") return ["open", [target]];
  if (process.platform === "win32") return ["rundll32.exe", ["url.dll,FileProtocolHandler", target]];
  return ["xdg-open", [target]];
}

/** Resolves with "" or why nothing opened it. */
async function openWithDesktop(target: string): Promise<string> {
  if (target.startsWith("-")) return "This is no address";
  const [program, args] = openerOf(target);
  const status = await new Promise<number | null>((resolve) => {
    // Detached: what it opens outlives the application, and a Ctrl+C in the application's terminal.
    const child = spawn(program, args, { stdio: "ignore", detached: true });
    child
      .once("exit", resolve)
      .once("error", () => resolve(null))
      .unref();
    setTimeout(() => resolve(0), OPENED_AFTER_MS).unref();
  });
  if (status === 0) return "";
  return status === null ? `${program} can't be run` : `No application opened it (${program} ended with ${status})`;
}

export function createSystem(): System {
  return {
    async openExternal(url) {
      const error = await openWithDesktop(url);
      if (error) throw new Error(error);
    },
    openPath: openWithDesktop,
    reveal: (path) => void openWithDesktop(dirname(path)),
    icon: async () => "",
    image(file) {
      try {
        const data = readFileSync(file);
        return data.subarray(0, 4).equals(PNG_START) ? `data:image/png;base64,${data.toString("base64")}` : "";
      } catch {
        return ""; // no such picture
      }
    },
  };
}

// ---- dialogs

const filterArgs = (filters: readonly Filter[] = []) =>
  filters.map(({ name, extensions }) => `--file-filter=${name} | ${extensions.map((end) => `*.${end}`).join(" ")}`);

/** Absent without zenity. */
export function createDialogs(): Dialogs | undefined {
  const zenity = findOnPath("zenity");
  if (!zenity) return undefined;
  /** Null: cancelled */
  async function answer(args: readonly string[]): Promise<string | null> {
    let { status, output } = await runProgram(zenity ?? "", args);
    // Without a UTF-8 locale, as on a bare machine, zenity refuses texts in Chinese.
    if (status === 255) ({ status, output } = await runProgram("env", ["LC_ALL=C.UTF-8", zenity ?? "", ...args]));
    if (status === 0) return output.replace(/\n$/, "");
    if (status === 1) return null;
    throw new Error("The dialog couldn't be shown");
  }
  return {
    async open(_window, { title, folder, many, from, filters }) {
      // Separates the chosen paths. A file's name may hold any character but "/", so nothing shorter is safe.
      const separator = "//";
      const chosen = await answer([
        "--file-selection",
        ...(title ? [`--title=${title}`] : []),
        ...(folder ? ["--directory"] : []),
        ...(many ? ["--multiple", `--separator=${separator}`] : []),
        ...(from ? [`--filename=${from.endsWith("/") ? from : `${from}/`}`] : []),
        ...filterArgs(filters),
      ]);
      if (chosen === null) return [];
      return many ? chosen.split(separator) : [chosen];
    },
    save: (_window, { title, path, filters }: SaveQuestion) =>
      answer([
        "--file-selection",
        "--save",
        "--confirm-overwrite",
        `--filename=${path}`,
        ...(title ? [`--title=${title}`] : []),
        ...filterArgs(filters),
      ]),
    async ask(_window, { title, message, detail, yes, no }) {
      const text = detail ? `${message}\n\n${detail}` : message;
      const answered = await answer([
        "--question",
        "--no-markup",
        `--title=${title}`,
        `--text=${text}`,
        `--ok-label=${yes}`,
        `--cancel-label=${no}`,
      ]);
      return answered !== null;
    },
  };
}

/** Blocks until it is closed. Without a display, or without zenity, it goes to standard error. */
export function showErrorBox(title: string, text: string, display: boolean): void {
  const zenity = display ? findOnPath("zenity") : null;
  const shown = zenity
    ? spawnSync(zenity, ["--error", "--no-markup", `--title=${title}`, `--text=${text}`], { stdio: "ignore" }).status
    : null;
  // 1: closed without a press on its button
  if (shown !== 0 && shown !== 1) console.error(`${title}\n${text}`);
}

// ---- notifications

const SERVICE = "org.freedesktop.Notifications";

/** Absent when no service of the desktop would show them: the program would wait for it without end. */
export async function createNotifications(applicationName: () => string): Promise<Notifications | undefined> {
  const program = findOnPath("notify-send");
  if (!program || !(await hasNotificationService())) return undefined;
  return {
    async show({ title, body, clicked, ended }) {
      const takesMarkup = (await askBus(SERVICE, "GetCapabilities")).includes("'body-markup'");
      const text = takesMarkup ? escapeMarkup(body) : body;
      // The program takes a backslash for the start of an escape.
      const args = [`--app-name=${applicationName()}`, "--", title, text.replaceAll("\\", "\\\\")];
      const { status, output } = await runProgram(program, ["--wait", "--action=default=Open", ...args]);
      // Older versions of the program know no actions, and show nothing then.
      if (status === 1) await runProgram(program, args);
      ended?.();
      if (output.trim() === "default") clicked?.();
    },
  };
}

/** Otherwise the text could bring links and pictures along. */
const escapeMarkup = (text: string) => text.replace(/&/g, "&amp;").replace(/</g, "&lt;").replace(/>/g, "&gt;");

async function hasNotificationService(): Promise<boolean> {
  const bus = "org.freedesktop.DBus";
  if ((await askBus(bus, "NameHasOwner", SERVICE)).includes("true")) return true;
  return (await askBus(bus, "ListActivatableNames")).includes(`'${SERVICE}'`);
}

async function askBus(name: string, method: string, ...args: string[]): Promise<string> {
  const object = ["--dest", name, "--object-path", `/${name.replaceAll(".", "/")}`, "--method", `${name}.${method}`];
  return (await runProgram("gdbus", ["call", "--session", "--timeout", "2", ...object, ...args])).output;
}
