import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import { DEFAULT_KNOWLEDGE_TOKEN_ENV, BUILTIN_KNOWLEDGE_ENDPOINT as ENDPOINT } from "@ostrel/protocol/knowledge";
import { asPlainRecord, type PlainRecord, stringOrEmpty } from "@ostrel/protocol/records";

const ACTOR = { id: "user-1", name: "Robin Example", username: "robin" };
const PROJECTS = ["Handbook", "Product"].map((name, index) => ({
  id: `prj_${String(index + 1).padStart(36, "0")}`,
  name,
  role: "editor",
  description: `Made-up pages of the ${name.toLowerCase()}`,
}));
const REVISION = "1".repeat(40);
const PAGES = [
  { path: "welcome.md", title: "Welcome", content: "# Welcome\n\nThese pages are made up.\n" },
  { path: "guides/start.md", title: "First steps", content: "# First steps\n\nType `help` to see what works.\n" },
];

/** A failure with one of the codes that the host knows. */
class KnowledgeFailure extends Error {}

const ANSWERS_FILE = "knowledge-answers.json";

function readText(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return ""; // nothing is stored yet
  }
}

/**
 * What a test wants from the service until it says otherwise. For each operation: the code of a failure as `error`, fields
 * that replace those of the made-up `result`, and a `delayMs`.
 */
export function setKnowledgeAnswers(folder: string, answers: PlainRecord): void {
  writeFileSync(join(folder, ANSWERS_FILE), JSON.stringify(answers));
}

/** The made-up knowledge service behind `orvane knowledge`. Its token and links stay on this machine. */
function answer(folder: string, request: PlainRecord): object {
  const tokenPath = join(folder, "knowledge-token");
  const linksPath = join(folder, "knowledge-links.json");
  const write = (path: string, content: string) => {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    writeFileSync(path, content, { mode: 0o600 });
  };
  const token = readText(tokenPath);
  const links = asPlainRecord(JSON.parse(readText(linksPath) || "{}")) ?? {};
  const directory = stringOrEmpty(request.directory);

  function credential(): object {
    const given = stringOrEmpty(request.token).trim();
    const action = stringOrEmpty(request.action);
    if (action === "save") {
      if (given === "") throw new KnowledgeFailure("credential_invalid");
      write(tokenPath, given);
    } else if (action === "delete") rmSync(tokenPath, { force: true });
    else if (action === "test" && given === "" && token === "") throw new KnowledgeFailure("credential_missing");
    const stored = action === "save" || (action !== "delete" && token !== "");
    return {
      version: 1,
      target: { endpoint: ENDPOINT, tokenEnv: DEFAULT_KNOWLEDGE_TOKEN_ENV },
      binding: null,
      credential: {
        source: stored ? "store" : "none",
        state: stored ? "configured" : "missing",
        stored,
        environmentPresent: false,
      },
      ...(action === "test" || action === "save" ? { verification: { actor: ACTOR } } : {}),
      ...(action === "save" ? { saved: true } : {}),
      ...(action === "delete" ? { deleted: true } : {}),
      ...(action === "authorize" ? { authorized: true } : {}),
    };
  }

  function workspace(projectId: unknown): object {
    const isLinked = typeof projectId === "string";
    return {
      connection: isLinked ? "configured" : "none",
      verified: token !== "",
      workspace: directory,
      ...(isLinked && { endpoint: ENDPOINT, projectId, tokenEnv: DEFAULT_KNOWLEDGE_TOKEN_ENV }),
    };
  }

  if (request.op === "credential") return credential();
  if (request.op === "workspaceStatus") return workspace(links[directory]);
  if (token === "") throw new KnowledgeFailure("credential_missing");
  switch (request.op) {
    case "projects":
      return { endpoint: ENDPOINT, actor: ACTOR, projects: PROJECTS };
    case "projectAccess":
      return { endpoint: ENDPOINT, actor: ACTOR, project: findProject(request.projectId) };
    case "browse": {
      findProject(request.projectId);
      const page = PAGES.find(({ path }) => path === request.path);
      if (request.path !== undefined && !page) throw new KnowledgeFailure("invalid_request");
      const wanted = stringOrEmpty(request.query).toLowerCase();
      const found = PAGES.filter(({ content }) => content.toLowerCase().includes(wanted));
      return page
        ? { ...page, revision: REVISION }
        : { documents: found.map(({ path, title, content }) => ({ path, title, summary: content.split("\n")[2] })) };
    }
    case "publication":
      return {
        projectId: findProject(request.projectId).id,
        endpoint: ENDPOINT,
        actorId: ACTOR.id,
        status: "no-pending-publication",
      };
    case "connect": {
      const { id } = findProject(request.projectId);
      write(linksPath, JSON.stringify({ ...links, [directory]: id }));
      return { ...workspace(id), connected: true };
    }
    default:
      throw new KnowledgeFailure("unsupported");
  }
}

function findProject(id: unknown): (typeof PROJECTS)[number] {
  const project = PROJECTS.find((each) => each.id === id);
  if (!project) throw new KnowledgeFailure("nexil_forbidden");
  return project;
}

/** Reads one request from standard input and prints one reply. */
export async function runKnowledge(home: string): Promise<void> {
  let reply: object;
  try {
    const folder = join(home, ".local", "share", "orvane", "standin");
    const request = asPlainRecord(JSON.parse(await text(process.stdin))) ?? {};
    const wanted = asPlainRecord(JSON.parse(readText(join(folder, ANSWERS_FILE)) || "{}"))?.[stringOrEmpty(request.op)];
    const { error, result, delayMs } = asPlainRecord(wanted) ?? {};
    if (typeof delayMs === "number") await wait(delayMs);
    if (typeof error === "string") throw new KnowledgeFailure(error);
    reply = { ok: true, result: { ...answer(folder, request), ...asPlainRecord(result) } };
  } catch (error) {
    const code = error instanceof KnowledgeFailure ? error.message : "invalid_request";
    reply = { ok: false, error: { code } };
  }
  console.log(JSON.stringify(reply));
}
