import { isPlainRecord } from "@ostrel/protocol/records";
import { compareText } from "../../util/text";
import { SPEC_CHANGES } from "./changes";
import { buildSpecOverview, isSpecOverview, type SpecOverview, translateNextStep } from "./overview";
import type { SpecFiles } from "./reader";

const MAX_DEPTH = 4;

/** The first change of a workspace, for the project's brief. Whatever goes wrong, there is simply none. */
export async function loadFirstActiveSpecChange(
  files: SpecFiles | undefined,
  directory: string,
): Promise<SpecOverview | null> {
  if (!files || !directory) return null;
  const list = async (path: string) => {
    const entries: unknown = await files.listFiles(directory, path).catch(() => []);
    return Array.isArray(entries) ? entries.filter(isPlainRecord) : [];
  };
  const read = async (path: string): Promise<string | null> => {
    const file: unknown = await files.fileContent(directory, path).catch(() => null);
    const isText = isPlainRecord(file) && typeof file["content"] === "string" && file["encoding"] !== "base64";
    return isText ? String(file["content"]) : null;
  };
  const slug = (await list(SPEC_CHANGES))
    .flatMap(({ type, name }) => (type === "directory" && typeof name === "string" && name !== "archive" ? [name] : []))
    .sort(compareText)[0];
  if (slug === undefined) return null;
  const root = `${SPEC_CHANGES}/${slug}`;

  const collectDeltas = async (path: string, depth: number): Promise<{ relativePath: string; content: string }[]> => {
    const deltas: { relativePath: string; content: string }[] = [];
    for (const { type, name } of await list(path)) {
      const entry = `${path}/${String(name)}`;
      if (type === "directory" && depth < MAX_DEPTH) deltas.push(...(await collectDeltas(entry, depth + 1)));
      const content = type === "file" && name === "spec.md" ? await read(entry) : null;
      if (content !== null) deltas.push({ relativePath: entry.slice(root.length + 1), content });
    }
    return deltas;
  };

  const [proposal, tasks, entries, deltas] = await Promise.all([
    read(`${root}/proposal.md`),
    read(`${root}/tasks.md`),
    list(root),
    collectDeltas(`${root}/deltas`, 0),
  ]);
  const design = entries.some(({ type, name }) => type === "file" && name === "design.md");
  const overview = buildSpecOverview({ slug, proposal, design, tasks, deltas, nextText: translateNextStep });
  return isSpecOverview(overview) ? overview : null;
}
