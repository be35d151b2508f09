import { setTimeout as wait } from "node:timers/promises";
import type { MessageEntry } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord } from "@ostrel/protocol/records";
import { HttpError, type Routes, requiredText } from "./http";
import { createID, createMessageID } from "./ids";
import { setKnowledgeAnswers } from "./knowledge";
import { describeProject } from "./projects";
import { isStepList, type Step } from "./steps";
import type { Session, Store } from "./store";
import { DEFAULT_MODEL } from "./turns";
import { globPattern } from "./workspace";

const MAX_LOGGED_REQUESTS = 10_000;
/** Seeded messages are this far apart. */
const SEED_INTERVAL_MS = 1_000;

/** How a test wants the program to behave from its start. */
export interface TestOptions {
  delayMs?: number;
  /** Printed instead of the listening line. */
  line?: string;
  exit?: "before" | "after";
  /** The last output before `exit`. */
  text?: string;
  ignoreTerm?: boolean;
  refuseLogin?: boolean;
  version?: string;
}

interface Rule {
  route: RegExp;
  status: number | undefined;
  headers: Record<string, string>;
  body: unknown;
  delayMs: number;
  drop: "before" | "after" | undefined;
  times: number;
}

export interface LoggedRequest {
  method: string;
  path: string;
  query: Record<string, string>;
  directory?: string;
  body?: unknown;
  at: number;
  /** Missing while the answer is under way, or when the connection was lost. */
  status?: number;
  ms?: number;
}

export interface Control {
  /** What a rule wants for this request, after its delay. */
  applyRule(method: string, path: string): Promise<AppliedRule | undefined>;
  log(entry: LoggedRequest): void;
  takeSteps(session: Session): Step[] | undefined;
  routes: Routes;
}

interface AppliedRule {
  drop: "before" | "after" | undefined;
  reply?: { status: number; headers: Record<string, string>; body: unknown };
}

export function readTestOptions(text: string): TestOptions {
  return asPlainRecord(JSON.parse(text)) ?? {};
}

/** The routes by which tests steer the engine. They exist only when the program was started for tests. */
export function createControl(store: Store, folder: string): Control {
  let rules: Rule[] = [];
  const log: LoggedRequest[] = [];
  const queued: { steps: Step[]; sessionID: string | undefined }[] = [];

  return {
    async applyRule(method, path) {
      const rule = rules.find(({ route, times }) => times > 0 && route.test(`${method} ${path}`));
      if (!rule) return undefined;
      rule.times -= 1;
      if (rule.delayMs > 0) await wait(rule.delayMs);
      const { status, headers, body, drop } = rule;
      if (drop || (status === undefined && body === undefined)) return { drop };
      return { drop, reply: { status: status ?? 200, headers, body } };
    },
    log(entry) {
      if (log.push(entry) > MAX_LOGGED_REQUESTS) log.shift();
    },
    takeSteps(session) {
      const index = queued.findIndex(({ sessionID }) => sessionID === undefined || sessionID === session.info.id);
      return index < 0 ? undefined : queued.splice(index, 1)[0]?.steps;
    },
    routes: {
      "POST /test/steps": ({ body }) => {
        if (!isStepList(body.steps)) throw new HttpError(400, "steps must be a list of steps");
        queued.push({ steps: body.steps, sessionID: typeof body.sessionID === "string" ? body.sessionID : undefined });
      },
      "POST /test/rules": ({ body }) => {
        if (!Array.isArray(body.items)) throw new HttpError(400, "The rules must be a list");
        rules = body.items.map(readRule);
      },
      "POST /test/knowledge": ({ body }) => setKnowledgeAnswers(folder, body),
      "POST /test/seed": async ({ body }) => {
        const directory = requiredText(body, "directory");
        const { id: projectID } = await describeProject(directory);
        const session = store.create({ directory, projectID, title: "Seeded session" });
        const count = typeof body.messages === "number" ? body.messages : 0;
        session.messages = seedMessages(session, count);
        await store.save(session);
        return session.info;
      },
      "GET /test/log": () => log,
    },
  };
}

function readRule(value: unknown): Rule {
  if (!isPlainRecord(value) || typeof value.route !== "string") throw new HttpError(400, "A rule must name its route");
  const { status, headers, body, delayMs, drop, times } = value;
  return {
    route: globPattern(value.route),
    status: typeof status === "number" ? status : undefined,
    headers: Object.fromEntries(
      Object.entries(asPlainRecord(headers) ?? {}).map(([name, text]) => [name, String(text)]),
    ),
    body,
    delayMs: typeof delayMs === "number" ? delayMs : 0,
    drop: drop === "before" || drop === "after" ? drop : undefined,
    times: typeof times === "number" ? times : Number.POSITIVE_INFINITY,
  };
}

function seedMessages({ info: { id: sessionID } }: Session, count: number): MessageEntry[] {
  const first = Date.now() - count * SEED_INTERVAL_MS;
  let question = "";
  return Array.from({ length: count }, (_, index): MessageEntry => {
    const id = createMessageID();
    const created = first + index * SEED_INTERVAL_MS;
    const key = { id: createID("prt"), sessionID, messageID: id };
    if (index % 2 === 0) {
      question = id;
      return {
        info: { id, sessionID, role: "user", time: { created }, agent: "build", summary: { diffs: [] } },
        parts: [{ ...key, type: "text", text: `Question ${index}` }],
      };
    }
    const time = { created, completed: created + 500 };
    return {
      info: { id, sessionID, role: "assistant", time, parentID: question, finish: "end_turn", ...DEFAULT_MODEL },
      parts: [{ ...key, type: "text", text: `Answer ${index}`, time: { start: created, end: created + 500 } }],
    };
  });
}
