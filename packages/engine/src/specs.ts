import { existsSync } from "node:fs";
import { mkdir, readdir, rename } from "node:fs/promises";
import { dirname, join } from "node:path";
import { pathInside } from "./paths";
import type { Step } from "./steps";
import { readLines, talk } from "./talk";
import { readProjectNote, replaceText } from "./texts";
import { type Tool, textOf } from "./tools";

const FOLDER = "specs/changes";
const SLUG = /^(?!archive$)[a-z0-9][a-z0-9-]{0,99}$/;

interface ChangeState {
  slug: string;
  phase: "propose" | "apply" | "ready-to-archive";
  tasks: { total: number; done: number };
  /** The number of errors, and what they are. */
  validation: { errors: number; messages: string[] };
}

async function textAt(directory: string, path: string): Promise<string> {
  return (await readProjectNote(directory, path)) ?? ""; // a missing file counts as empty
}

async function readChange(directory: string, slug: string): Promise<ChangeState> {
  const folder = join(directory, FOLDER, slug);
  const proposal = await textAt(directory, join(folder, "proposal.md"));
  const tasks = (await textAt(directory, join(folder, "tasks.md"))).match(/^\s*- \[[ xX]\]/gm) ?? [];
  const names = await readdir(join(folder, "deltas")).catch(() => []);
  const deltas = await Promise.all(names.map((name) => textAt(directory, join(folder, "deltas", name, "spec.md"))));
  const errors = ["## Why", "## What Changes", "## Grounding"].flatMap((heading) =>
    proposal.includes(heading) ? [] : [`proposal.md has no section “${heading.slice(3)}”`],
  );
  if (tasks.length === 0) errors.push("tasks.md has no tasks");
  if (!deltas.some((text) => /^### Requirement: /m.test(text))) errors.push("No delta has a requirement");
  for (const text of deltas) {
    for (const requirement of text.split(/^### Requirement: /m).slice(1)) {
      const name = requirement.split("\n")[0];
      if (!/\b(?:SHALL|MUST)\b/.test(requirement)) errors.push(`Requirement “${name}” says neither SHALL nor MUST`);
      if (!requirement.includes("#### Scenario: ")) errors.push(`Requirement “${name}” has no scenario`);
    }
  }
  const done = tasks.filter((task) => /\[[xX]\]/.test(task)).length;
  const complete = tasks.length > 0 && done === tasks.length;
  const phase = errors.length > 0 ? "propose" : complete ? "ready-to-archive" : "apply";
  return { slug, phase, tasks: { total: tasks.length, done }, validation: { errors: errors.length, messages: errors } };
}

/** Keeps changes as files: a proposal, its tasks, and what it adds to the requirements. */
export const specTool: Tool = async ({ session, input }) => {
  const command = textOf(input, "command");
  const { directory } = session.info;
  const root = await pathInside(directory, FOLDER);
  const slug = typeof input.change === "string" ? input.change : "";
  if (command !== "status" && !SLUG.test(slug))
    throw new Error("The change needs a name of small letters, digits and -");
  const folder = await pathInside(directory, `${FOLDER}/${slug}`);
  return {
    title: slug || "Changes",
    async run() {
      if (command === "new") {
        if (existsSync(join(folder, "proposal.md"))) throw new Error(`The change ${slug} exists already`);
        await replaceText(join(folder, "proposal.md"), `# ${slug}\n`);
      } else if (command === "status" && slug === "") {
        const names = (await readdir(root).catch(() => [])).filter((name) => SLUG.test(name));
        const activeChanges = await Promise.all(names.map((name) => readChange(directory, name)));
        return { output: { activeChanges }, metadata: {} };
      } else if (command === "archive") {
        const state = await readChange(directory, slug);
        if (state.phase !== "ready-to-archive") throw new Error("Not all tasks are done, or the change isn't valid");
        const archivedTo = `${FOLDER}/archive/${new Date().toISOString().slice(0, 10)}-${slug}`;
        const target = await pathInside(directory, archivedTo);
        await mkdir(dirname(target), { recursive: true });
        await rename(folder, target);
        return { output: { ...state, archivedTo, abandoned: false, merged: [] }, metadata: { merged: true } };
      }
      return { output: { ...(await readChange(directory, slug)) }, metadata: {} };
    },
  };
};

function slugOf(text: string): string {
  const words = text.toLowerCase().match(/[a-z0-9]+/g) ?? [];
  return `${words.join("-").slice(0, 40).replace(/-$/, "") || "change"}-${Date.now().toString(36).slice(-4)}`;
}

/** In spec mode the typed lines become the tasks of a change to review; nothing runs yet. */
export function proposeChange(text: string): Step[] {
  const lines = readLines(text).map(({ line }) => line);
  if (lines.length === 0) return talk(text);
  const slug = slugOf(lines[0] ?? "");
  const write = (name: string, content: string): Step => ({
    tool: "write",
    ask: false,
    input: { filePath: `${FOLDER}/${slug}/${name}`, content },
  });
  const list = (mark: string) => lines.map((line) => `- ${mark}${line}\n`).join("");
  return [
    { tool: "spec", input: { command: "new", change: slug } },
    write(
      "proposal.md",
      `# ${slug}\n\n## Why\n\nYou asked for it.\n\n## What Changes\n\n${list("")}\n## Grounding\n\nThe conversation with you.\n`,
    ),
    write("tasks.md", `# Tasks\n\n${list("[ ] ")}`),
    write(
      "deltas/main/spec.md",
      `## ADDED Requirements\n\n${lines
        .map(
          (line) =>
            `### Requirement: ${line}\n\nThe project SHALL have this done.\n\n#### Scenario: Looking at it\n\n- It is there.\n\n`,
        )
        .join("")}`,
    ),
    { tool: "spec", input: { command: "validate", change: slug } },
    { say: `The change \`${slug}\` is written down. Review it in the spec panel; nothing else has been done yet.` },
  ];
}

/** What the buttons of the spec panel ask for. */
export async function actOnChange(directory: string, action: string, slug: string): Promise<Step[]> {
  if (!SLUG.test(slug)) return [{ say: "This change has no valid name." }];
  if (action === "archive") return [{ tool: "spec", input: { command: "archive", change: slug } }];
  if (action !== "implement") return [{ say: `Edit the files of \`${slug}\`, or type what else should change.` }];
  const filePath = `${FOLDER}/${slug}/tasks.md`;
  const text = await textAt(directory, filePath);
  const open = [...text.matchAll(/^- \[ \] (.+)$/gm)].map((match) => match[1] ?? "");
  return [
    ...open.flatMap((line): Step[] => [
      ...readLines(line).flatMap(({ steps }) => steps),
      {
        tool: "edit",
        ask: false,
        onlyAfterSuccess: true,
        input: { filePath, oldString: `- [ ] ${line}`, newString: `- [x] ${line}` },
      },
    ]),
    { tool: "spec", input: { command: "status", change: slug } },
  ];
}
