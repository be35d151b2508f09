import type { Timers } from "@ostrel/protocol/async";
import { isPlainRecord } from "@ostrel/protocol/records";
import {
  capabilityOfDeltaPath,
  parseSpecDelta,
  readSpecTasks,
  type SpecRequirementBlock,
  type SpecTaskItem,
} from "./document";
import { buildSpecOverview, type SpecOverview, translateNextStep } from "./overview";
import {
  byPath,
  createSpecReader,
  normalizeSpecPath,
  SPEC_READ_LIMITS,
  type SpecDirectoryEntry,
  type SpecFiles,
  SpecReadError,
  type SpecReader,
} from "./reader";

export const SPEC_CHANGES = "specs/changes";
export const SPEC_ARCHIVE = `${SPEC_CHANGES}/archive`;

/** Where a change stands. */
export interface SpecChangeRef {
  readonly id: string;
  /** The folder's name; that of an archived change begins with its date. */
  readonly slug: string;
  readonly path: string;
  readonly archived: boolean;
}

interface SpecDocuments {
  readonly proposal: string | null;
  readonly design: string | null;
  readonly tasks: string | null;
  readonly deltas: readonly { readonly path: string; readonly content: string }[];
}

export interface SpecChangeDetail {
  readonly ref: SpecChangeRef;
  readonly overview: SpecOverview;
  readonly documents: SpecDocuments;
  /** The record of what became of the change's knowledge. */
  readonly knowledge: string | null;
  readonly taskItems: readonly SpecTaskItem[];
  /** Fingerprint of the documents. */
  readonly revision: string;
}

export interface SpecReadOptions {
  readonly signal?: AbortSignal | undefined;
  readonly timers?: Timers;
}

export function isArchivedChangeName(name: string): boolean {
  if (!/^\d{4}-\d{2}-\d{2}-[a-z0-9][a-z0-9-]*$/.test(name)) return false;
  const day = name.slice(0, 10);
  const time = Date.parse(`${day}T00:00:00Z`);
  // 30 February parses as a day in March.
  return Number.isFinite(time) && new Date(time).toISOString().slice(0, 10) === day;
}

/** The change whose folder this is; nothing when no change can bear its name. */
function changeRefAt(path: string): SpecChangeRef | undefined {
  const [specs, changes, name = "", archivedName, ...rest] = path.split("/");
  const isArchived = name === "archive" && archivedName !== undefined && isArchivedChangeName(archivedName);
  const isActive = archivedName === undefined && name !== "archive" && /^[a-z0-9][a-z0-9-]*$/.test(name);
  if (specs !== "specs" || changes !== "changes" || rest.length > 0 || !(isArchived || isActive)) return undefined;
  return { id: path, path, slug: isArchived ? archivedName : name, archived: isArchived };
}

export function parseSpecChangeRef(path: unknown): SpecChangeRef {
  const ref = changeRefAt(normalizeSpecPath(path));
  if (!ref) throw new SpecReadError("invalid-path", "Expected a direct Spec change directory");
  return ref;
}

function validateSpecChangeRef(value: unknown): SpecChangeRef {
  if (!isPlainRecord(value)) throw new SpecReadError("invalid-path", "Invalid Spec change reference");
  const ref = parseSpecChangeRef(value["path"]);
  const isSame =
    normalizeSpecPath(value["id"]) === ref.id && value["slug"] === ref.slug && value["archived"] === ref.archived;
  if (!isSame) throw new SpecReadError("invalid-path", "Spec change reference does not match its path");
  return ref;
}

async function withReader<T>(
  files: SpecFiles,
  directory: string,
  { signal, timers }: SpecReadOptions,
  use: (reader: SpecReader) => Promise<T>,
): Promise<T> {
  const reader = createSpecReader(files, directory, signal, timers);
  try {
    return await use(reader);
  } finally {
    reader.dispose();
  }
}

export interface SpecChangeList {
  readonly changes: readonly SpecChangeRef[];
  /** Names of what lies beside them but can't be read as a change. */
  readonly others: readonly string[];
}

async function readChangeList(reader: SpecReader, path: string): Promise<SpecChangeList> {
  const { entries, closed } = await reader.folder(path);
  const folders = entries.filter((entry) => entry.type !== "file" && entry.path !== SPEC_ARCHIVE);
  const changes = folders.flatMap((entry) => (entry.type === "directory" && changeRefAt(entry.path)) || []);
  const known = new Set(changes.map((change) => change.path));
  const others = [...closed, ...folders.flatMap((entry) => (known.has(entry.path) ? [] : [entry.name]))];
  return { changes, others };
}

export function listSpecChanges(
  files: SpecFiles,
  directory: string,
  options: SpecReadOptions = {},
): Promise<SpecChangeList> {
  return withReader(files, directory, options, async (reader) => {
    const list = await readChangeList(reader, SPEC_CHANGES);
    if (list.changes.length <= SPEC_READ_LIMITS.changes) return list;
    throw new SpecReadError("limit", "Too many Spec changes", SPEC_CHANGES);
  });
}

/** An archive only grows: of a long one these are the newest. */
export function listArchivedSpecChanges(
  files: SpecFiles,
  directory: string,
  options: SpecReadOptions = {},
): Promise<SpecChangeList & { readonly isWhole: boolean }> {
  return withReader(files, directory, options, async (reader) => {
    const { changes, others } = await readChangeList(reader, SPEC_ARCHIVE);
    const newest = changes.slice(-SPEC_READ_LIMITS.changes);
    return { changes: newest, others, isWhole: newest.length === changes.length };
  });
}

async function readDeltas(reader: SpecReader, root: SpecDirectoryEntry | undefined): Promise<SpecDocuments["deltas"]> {
  if (!root) return [];
  if (root.type !== "directory") {
    throw new SpecReadError("invalid-response", "Spec deltas must be a directory", root.path);
  }
  const deltas: { path: string; content: string }[] = [];
  const folders = [{ path: root.path, depth: 0 }];
  for (const { path, depth } of folders) {
    const { entries, closed } = await reader.folder(path);
    const unread = closed[0] ?? entries.find(({ type }) => type === "other")?.name;
    // It can't just be left out: its requirements would be implemented without having been shown.
    if (unread !== undefined) throw new SpecReadError("invalid-path", "Unreadable Spec delta", `${path}/${unread}`);
    for (const entry of entries) {
      if (entry.type === "file") {
        if (entry.name === "spec.md") deltas.push({ path: entry.path, content: await reader.text(entry.path) });
      } else if (depth < SPEC_READ_LIMITS.depth) {
        folders.push({ path: entry.path, depth: depth + 1 });
      } else {
        throw new SpecReadError("limit", "Spec delta nesting is too deep", entry.path);
      }
    }
  }
  return deltas.sort(byPath);
}

async function fingerprint(id: string, { proposal, design, tasks, deltas }: SpecDocuments): Promise<string> {
  const documents = { proposal, design, tasks, deltas: deltas.map(({ path, content }) => ({ path, content })) };
  const bytes = new TextEncoder().encode(JSON.stringify([id, documents]));
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes));
  return [...digest].map((byte) => byte.toString(16).padStart(2, "0")).join("");
}

export async function readSpecChangeDetail(
  files: SpecFiles,
  directory: string,
  given: SpecChangeRef,
  options: SpecReadOptions = {},
): Promise<SpecChangeDetail> {
  const ref = validateSpecChangeRef(given);
  return withReader(files, directory, options, async (reader) => {
    const siblings = await reader.folder(ref.archived ? SPEC_ARCHIVE : SPEC_CHANGES);
    if (!siblings.entries.some(({ type, path }) => type === "directory" && path === ref.path)) {
      throw new SpecReadError("not-found", "Spec change no longer exists", ref.path);
    }
    const entries = new Map((await reader.folder(ref.path)).entries.map((entry) => [entry.name, entry]));
    const read = async (name: string): Promise<string | null> => {
      const entry = entries.get(name);
      if (!entry) return null;
      if (entry.type !== "file") {
        throw new SpecReadError("invalid-response", "Spec document is not a file", entry.path);
      }
      return reader.text(entry.path);
    };
    const proposal = await read("proposal.md");
    const design = await read("design.md");
    const tasks = await read("tasks.md");
    const knowledge = await read("knowledge.md");
    const deltas = await readDeltas(reader, entries.get("deltas"));
    const documents = { proposal, design, tasks, deltas };
    const revision = await reader.wait(() => fingerprint(ref.id, documents), ref.path);
    return {
      ref,
      documents,
      knowledge,
      revision,
      taskItems: readSpecTasks(tasks),
      overview: buildSpecOverview({
        slug: ref.slug,
        proposal,
        design: design !== null,
        tasks,
        deltas: deltas.map(({ path, content }) => ({ relativePath: path.slice(ref.path.length + 1), content })),
        nextText: translateNextStep,
      }),
    };
  });
}

/** The text below the heading of each requirement, in the order of the overview; nothing for those without one. */
export function requirementBodies({ ref, documents, overview }: SpecChangeDetail): (string | null)[] {
  const bodies = new Map<string, string[]>();
  const keyOf = (...parts: readonly string[]) => JSON.stringify(parts);
  const file = (cap: string, kind: string, { name, text }: SpecRequirementBlock) => {
    const key = keyOf(cap, kind, name);
    const body = text.split("\n").slice(1).join("\n").trim();
    bodies.set(key, [...(bodies.get(key) ?? []), body]);
  };
  for (const { path, content } of documents.deltas) {
    if (!path.startsWith(`${ref.path}/deltas/`)) continue;
    const cap = capabilityOfDeltaPath(path.slice(ref.path.length + 1));
    const { added, modified } = parseSpecDelta(content);
    for (const block of added) file(cap, "ADDED", block);
    for (const block of modified) file(cap, "MODIFIED", block);
  }
  return overview.requirements.map(({ cap, kind, name }) => bodies.get(keyOf(cap, kind, name))?.shift() ?? null);
}

export function specChangeTitle({ ref, documents }: SpecChangeDetail): string {
  const heading = (documents.proposal ?? "").split("\n").find((line) => /^#\s/.test(line)) ?? "";
  return heading.slice(1).replace(/[*`]/g, "").trim().slice(0, 120) || ref.slug;
}
