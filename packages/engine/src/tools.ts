import { lstat, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import type { Fields, PermissionMetadata, TodoItem, ToolAttachment } from "@ostrel/protocol/engine";
import { isPlainRecord } from "@ostrel/protocol/records";
import { countChanges, unifiedDiff } from "./diff";
import type { EventHub } from "./hub";
import { parsePatch } from "./patch";
import { pathInside, relativeTo } from "./paths";
import type { Shells } from "./shells";
import type { Session, Store } from "./store";
import { turnDiffs } from "./summary";
import { readText, replaceText } from "./texts";
import type { FolderWatch } from "./watch";
import { globPattern, listWorkspaceFiles } from "./workspace";

const MAX_OUTPUT_CHARACTERS = 200_000;
const MAX_SEARCHED_BYTES = 1024 * 1024;
const MAX_MATCHES = 500;
const REPORT_INTERVAL_MS = 100;

export interface ToolCall {
  session: Session;
  /** The user message whose turn makes the call. */
  userID: string;
  messageID: string;
  callID: string;
  input: Fields;
  signal: AbortSignal;
  /** Shows how far the call is. */
  report(metadata: Fields): void;
}

interface ToolResult {
  output: string | Fields;
  metadata: Fields;
  title?: string;
  attachments?: ToolAttachment[];
  /** The tool has run, but what it ran didn't work. */
  failed?: boolean;
}

export interface PreparedCall {
  title: string;
  /** What must be allowed before `run`. */
  permission?: { patterns: string[]; always: string[]; metadata: PermissionMetadata };
  run(): Promise<ToolResult>;
}

export type Tool = (call: ToolCall) => Promise<PreparedCall>;
export type Tools = Record<string, Tool>;

/** A text of the tool's input. */
export function textOf(input: Fields, name: string): string {
  const value = input[name];
  if (typeof value !== "string") throw new Error(`The call has no ${name}`);
  return value;
}

export function createTools(store: Store, hub: EventHub, shells: Shells, watch: FolderWatch): Tools {
  /** Writes or removes a file and remembers how it was. Nothing happens when it has changed since it was read. */
  async function replaceFile(call: ToolCall, path: string, before: string | null, after: string | null): Promise<void> {
    await pathInside(call.session.info.directory, path);
    if ((await readText(path)) !== before) throw new Error("The file has changed since it was read");
    await replaceText(path, after);
    const { session } = call;
    session.changes.push({ messageID: call.userID, path, before, after });
    store.changed(session);
    const { id: sessionID, directory } = session.info;
    hub.publish(directory, "file.edited", { file: relativeTo(directory, path) });
    hub.publish(directory, "session.diff", { sessionID, diff: turnDiffs(session, call.userID) });
  }

  async function prepareWrite(call: ToolCall, path: string, before: string | null, after: string) {
    const file = relativeTo(call.session.info.directory, path);
    const filediff = { file, before: before ?? "", after, ...countChanges(before ?? "", after) };
    return {
      title: file,
      permission: {
        patterns: [file],
        always: ["*"],
        metadata: { filepath: path, diff: unifiedDiff(file, before, after) },
      },
      run: async () => {
        await replaceFile(call, path, before, after);
        return { output: `Wrote ${file}`, metadata: { exists: before !== null, filediff } };
      },
    };
  }

  return {
    async read(call) {
      const { directory } = call.session.info;
      const path = await pathInside(directory, textOf(call.input, "filePath"));
      const title = relativeTo(directory, path);
      return {
        title,
        async run() {
          const text = await readText(path);
          if (text === null) throw new Error(`There is no file ${title}`);
          const lines = text.replace(/\n$/, "").split("\n");
          const offset = typeof call.input.offset === "number" ? call.input.offset : 0;
          const limit = typeof call.input.limit === "number" ? call.input.limit : 2_000;
          const shown = lines
            .slice(offset, offset + limit)
            .map((line, index) => `${String(offset + index + 1).padStart(5, "0")}| ${line.slice(0, 2_000)}`);
          return {
            output: `${shown.join("\n")}\n\nEnd of file - total ${lines.length} lines`,
            metadata: { preview: shown.slice(0, 20).join("\n") },
          };
        },
      };
    },

    async glob(call) {
      const { directory } = call.session.info;
      const folder = await pathInside(directory, typeof call.input.path === "string" ? call.input.path : ".");
      const pattern = textOf(call.input, "pattern");
      return {
        title: relativeTo(directory, folder) || pattern,
        async run() {
          if (!(await stat(folder)).isDirectory()) throw new Error("This is no folder");
          const fits = globPattern(pattern);
          const files = (await listWorkspaceFiles(folder)).filter((file) => fits.test(file));
          return {
            output: files.slice(0, MAX_MATCHES).join("\n") || "No files found",
            metadata: { count: files.length },
          };
        },
      };
    },

    async grep(call) {
      const { directory } = call.session.info;
      const folder = await pathInside(directory, typeof call.input.path === "string" ? call.input.path : ".");
      const pattern = new RegExp(textOf(call.input, "pattern"), "i");
      return {
        title: textOf(call.input, "pattern"),
        async run() {
          const found: string[] = [];
          for (const file of await listWorkspaceFiles(folder)) {
            call.signal.throwIfAborted();
            const path = join(folder, file);
            // Links are left out: they may lead out of the workspace. A file that has just gone has no matches.
            const entry = await lstat(path).catch(() => undefined);
            if (!entry?.isFile() || entry.size > MAX_SEARCHED_BYTES) continue;
            const text = await readFile(path, "utf8").catch(() => "");
            if (text.includes("\0")) continue;
            for (const [index, line] of text.split("\n").entries()) {
              if (pattern.test(line)) found.push(`${file}:${index + 1}: ${line.trim().slice(0, 300)}`);
            }
            if (found.length >= MAX_MATCHES) break;
          }
          const output = found.slice(0, MAX_MATCHES).join("\n") || "No matches found";
          return { output, metadata: { matches: Math.min(found.length, MAX_MATCHES) } };
        },
      };
    },

    async write(call) {
      const path = await pathInside(call.session.info.directory, textOf(call.input, "filePath"));
      return prepareWrite(call, path, await readText(path), textOf(call.input, "content"));
    },

    async edit(call) {
      const { directory } = call.session.info;
      const path = await pathInside(directory, textOf(call.input, "filePath"));
      const before = await readText(path);
      if (before === null) throw new Error(`There is no file ${relativeTo(directory, path)}`);
      const wanted = textOf(call.input, "oldString");
      const at = before.indexOf(wanted);
      if (wanted === "" || at < 0) throw new Error("The text to replace isn't in the file");
      const after = before.slice(0, at) + textOf(call.input, "newString") + before.slice(at + wanted.length);
      return prepareWrite(call, path, before, after);
    },

    async apply_patch(call) {
      const { directory } = call.session.info;
      const changes = await Promise.all(
        parsePatch(textOf(call.input, "patchText")).map(async (change) => {
          const path = await pathInside(directory, change.path);
          const target = change.moveTo === undefined ? path : await pathInside(directory, change.moveTo);
          const before = await readText(path);
          const after = change.apply(before);
          return { type: target === path ? change.type : ("move" as const), path, target, before, after };
        }),
      );
      const files = changes.map(({ type, path, target, before, after }) => ({
        type,
        filePath: path,
        relativePath: relativeTo(directory, target),
        ...(target === path ? {} : { movePath: target }),
        diff: unifiedDiff(relativeTo(directory, target), before, after),
        ...countChanges(before ?? "", after ?? ""),
      }));
      const names = files.map((file) => file.relativePath);
      return {
        title: names.join(", "),
        permission: {
          patterns: names,
          always: ["*"],
          metadata: { filepath: names.join(", "), diff: files.map((file) => file.diff).join("") },
        },
        async run() {
          for (const { path, target, before, after } of changes) {
            if (target !== path) {
              await replaceFile(call, target, await readText(target), after);
              await replaceFile(call, path, before, null);
            } else await replaceFile(call, path, before, after);
          }
          return { output: `Changed ${names.join(", ")}`, metadata: { files } };
        },
      };
    },

    async bash(call) {
      const { session } = call;
      const { directory } = session.info;
      const command = textOf(call.input, "command");
      const description = typeof call.input.description === "string" ? call.input.description : undefined;
      return {
        title: description ?? command,
        permission: {
          patterns: [command],
          always: [alwaysPattern(command)],
          metadata: { command, cwd: directory },
        },
        async run() {
          if (call.input.run_in_background === true) {
            const shell = await shells.start(session, command, description);
            const metadata = { background: true, shellId: shell.id, pid: shell.pid, status: "running" };
            return { output: `Runs in the background as ${shell.id}`, metadata };
          }
          return watch.during(directory, () => runInFront(call, shells, command));
        },
      };
    },

    async todowrite(call) {
      const todos = Array.isArray(call.input.todos) ? call.input.todos.filter(isTodo) : [];
      return {
        title: `${todos.filter((todo) => todo.status !== "completed").length} todos`,
        async run() {
          const { session } = call;
          session.todos = todos;
          store.changed(session);
          hub.publish(session.info.directory, "todo.updated", { sessionID: session.info.id, todos });
          return { output: JSON.stringify(todos), metadata: { todos } };
        },
      };
    },
  };
}

/**
 * What "always" allows: the same command of git or npm with other arguments. Of any other command, and where the shell
 * or npm may start any program, only this very text.
 */
export function alwaysPattern(command: string): string {
  const known = /^(git [a-z][\w-]*|npm (?!run|exec|x\b)[a-z][\w-]*|npm run [\w:.-]+)(?: [^;&|<>`$()\n]*)?$/.exec(
    command.trim(),
  );
  return known ? `${known[1]} *` : command;
}

function isTodo(value: unknown): value is TodoItem {
  return isPlainRecord(value) && typeof value.id === "string" && typeof value.content === "string";
}

async function runInFront({ session, signal, report }: ToolCall, shells: Shells, command: string): Promise<ToolResult> {
  let output = "";
  let omitted = 0;
  let nextReport: ReturnType<typeof setTimeout> | undefined;
  const exit = await shells.run(command, session.info.directory, signal, (text) => {
    // Errors and results stand at the end.
    const all = output + text;
    output = all.slice(-MAX_OUTPUT_CHARACTERS);
    omitted += all.length - output.length;
    nextReport ??= setTimeout(() => {
      nextReport = undefined;
      report({ output });
    }, REPORT_INTERVAL_MS);
  });
  clearTimeout(nextReport);
  const cut = omitted > 0 ? { truncated: true, outputOmitted: omitted } : {};
  return { output, metadata: { exit, output, ...cut }, failed: exit !== 0 };
}
