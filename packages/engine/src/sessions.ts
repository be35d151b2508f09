import type { AutoModeState, MessageInfo, PromptPart, SessionInfo } from "@ostrel/protocol/engine";
import { isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { type Call, HttpError, queryNumber, type Routes, requiredText } from "./http";
import { describeProject } from "./projects";
import type { Shells } from "./shells";
import type { Session, Store } from "./store";
import type { Turns } from "./turns";

const MAX_PAGE = 200;
/** Once the user has agreed to a mode, the agreement stays. */
const NO_MODE: AutoModeState = { active: false, optIn: false, trust: false, trustOptIn: false };

export interface SessionParts {
  store: Store;
  turns: Turns;
  shells: Shells;
}

function isPromptPart(value: unknown): value is PromptPart {
  if (!isPlainRecord(value)) return false;
  if (value.type === "text") return typeof value.text === "string";
  return value.type === "file" && typeof value.mime === "string" && typeof value.url === "string";
}

/** What a prompt says about its turn, as the user message keeps it. */
export function promptInfo(body: PlainRecord): Partial<MessageInfo> {
  const kept = ["agent", "model", "variant", "system", "tools", "delegationPreferences"];
  const info = Object.fromEntries(kept.flatMap((name) => (body[name] === undefined ? [] : [[name, body[name]]])));
  return { turn: "intent", ...info };
}

export function sessionRoutes({ store, turns, shells }: SessionParts): Routes {
  const sessionOf = (call: Call) => store.get(call.params.id ?? "");
  const inDirectory = (directory: string) =>
    [...store.sessions.values()].filter((session) => session.info.directory === directory);
  const family = (session: Session): Session[] => [session, ...store.children(session.info.id).flatMap(family)];

  function setMode(session: Session, change: Partial<AutoModeState>): AutoModeState {
    const root = store.root(session);
    const state: AutoModeState = { ...NO_MODE, ...root.info.autoMode, ...change };
    root.info.autoMode = state;
    store.touch(root);
    return state;
  }

  return {
    "GET /session": ({ directory }) => inDirectory(directory).map((session) => session.info),
    "POST /session": async ({ directory, body }) => {
      const { id: projectID } = await describeProject(directory);
      const title = typeof body.title === "string" && body.title.trim() !== "" ? { title: body.title } : {};
      const session = store.create({ directory, projectID, ...title });
      await store.save(session);
      return session.info;
    },
    "GET /session/status": ({ directory }) =>
      Object.fromEntries(
        inDirectory(directory)
          .map((session) => [session.info.id, turns.status(session)] as const)
          .filter(([, status]) => status.type !== "idle"),
      ),
    "GET /session/:id": (call) => sessionOf(call).info,
    "PATCH /session/:id": async (call) => {
      const session = sessionOf(call);
      session.info.title = requiredText(call.body, "title");
      store.touch(session);
      await store.save(session);
      return session.info;
    },
    "DELETE /session/:id": async (call) => {
      for (const session of family(sessionOf(call)).reverse()) {
        await turns.stop(session);
        shells.endOf(session.info.id);
        await store.remove(session);
      }
      return true;
    },
    "GET /session/:id/children": (call): SessionInfo[] =>
      store.children(sessionOf(call).info.id).map((session) => session.info),
    "GET /session/:id/todo": (call) => sessionOf(call).todos,

    "GET /session/:id/message": (call) => {
      const { messages } = sessionOf(call);
      return call.query.has("limit") ? messages.slice(-queryNumber(call, "limit", 100, 1, 1_000_000)) : messages;
    },
    "GET /session/:id/message/page": (call) => {
      const limit = queryNumber(call, "limit", 100, 1, MAX_PAGE);
      const before = queryNumber(call, "cursor", Number.POSITIVE_INFINITY, 0, Number.MAX_SAFE_INTEGER);
      // The cursor is a creation time, which stays right when messages are removed.
      const older = sessionOf(call).messages.filter((message) => message.info.time.created < before);
      const messages = older.slice(-limit);
      const hasMore = messages.length < older.length;
      return { messages, hasMore, nextCursor: hasMore ? String(messages[0]?.info.time.created) : null };
    },
    "GET /session/:id/message/:messageID": (call) => {
      const found = sessionOf(call).messages.find((message) => message.info.id === call.params.messageID);
      if (!found) throw new HttpError(404, "Message not found");
      return found;
    },

    "POST /session/:id/prompt_async": async (call) => {
      const { parts, messageID } = call.body;
      const session = sessionOf(call);
      if (!Array.isArray(parts) || parts.length === 0 || !parts.every(isPromptPart)) {
        throw new HttpError(400, "parts must hold texts or files");
      }
      if (messageID !== undefined && !(typeof messageID === "string" && /^msg_[\w-]{1,120}$/.test(messageID))) {
        throw new HttpError(400, "messageID must begin with msg_");
      }
      await turns.accept(session, { parts, info: promptInfo(call.body), ...(messageID ? { messageID } : {}) });
    },
    "POST /session/:id/abort": async (call) => {
      await turns.abort(sessionOf(call));
      return true;
    },
    "GET /session/:id/auto-mode": (call) => store.root(sessionOf(call)).info.autoMode ?? NO_MODE,
    "POST /session/:id/auto-mode": (call) => {
      const active = call.body.active === true;
      return setMode(sessionOf(call), active ? { active, optIn: true } : { active });
    },
    "POST /session/:id/trust-mode": (call) => {
      const trust = call.body.active === true;
      return setMode(sessionOf(call), trust ? { trust, trustOptIn: true } : { trust });
    },
    "GET /session/:id/ultra": (call) => {
      const { id, ultraMode = false } = store.root(sessionOf(call)).info;
      return { sessionID: id, enabled: ultraMode };
    },
    "POST /session/:id/ultra": (call) => {
      const root = store.root(sessionOf(call));
      root.info.ultraMode = call.body.enabled === true;
      store.touch(root);
      return { sessionID: root.info.id, enabled: root.info.ultraMode };
    },
  };
}
