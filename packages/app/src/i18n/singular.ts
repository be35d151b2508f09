/** What the catalogue's English texts count, always written as "{n} files"; `{name}` and `{id}` are no counts. */
const PLURALS = `actions agents attachments attempts blockers calls characters codes columns commands concepts
  conversations days deltas domains entries errors files hours issues items lines locations memories messages minutes
  notifications operations pages points projects questions reads records reports requests requirements results rows
  scenarios seconds sessions skills sources steps subagents subtasks tasks times tokens turns units warnings workflows
  workspaces`
  .trim()
  .split(/\s+/);

const COUNTED = new RegExp(
  String.raw`(\{(?!name\}|id\})(\w+)\}(?: [\w-]+){0,4}? )(${PLURALS.join("|")})\b(?: (are|were|have|need)\b)?`,
  "g",
);
const VERBS: Readonly<Record<string, string>> = { are: " is", were: " was", have: " has", need: " needs" };

/**
 * An English text whose placeholders aren't filled yet, with the singular wherever a placeholder will be 1. A name that
 * is filled in later keeps its plural: "1 files" may be a file.
 */
export function withSingulars(text: string, variables: Readonly<Record<string, unknown>>): string {
  return text.replace(COUNTED, (whole, start: string, name: string, noun: string, verb = "") =>
    String(variables[name]) === "1" ? start + noun.replace(/ies$/, "y").replace(/s$/, "") + (VERBS[verb] ?? "") : whole,
  );
}
