import type { AutoModeState, MessageInfo, PromptPart } from "@ostrel/protocol/engine";
import { isNonBlankText, isPlainRecord, type PlainRecord } from "@ostrel/protocol/records";
import { HttpError, type Routes, requiredText } from "./http";
import { describeProject } from "./projects";
import type { Shells } from "./shells";
import { type Session, type Store, sessionBound } from "./store";
import type { Turns } from "./turns";

/** `optIn` and `trustOptIn`: the user has agreed to the mode once. They stay true when it is switched off. */
const NO_MODE: AutoModeState = { active: false, optIn: false, trust: false, trustOptIn: false };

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

export function sessionRoutes(store: Store, turns: Turns, shells: Shells): Routes {
  const family = (session: Session): Session[] => [session, ...store.children(session.info.id).flatMap(family)];
  const ultraOf = ({ info }: Session) => ({ sessionID: info.id, enabled: info.ultraMode ?? false });

  /** Modes belong to the whole tree of sessions. */
  async function setMode(session: Session, change: Partial<AutoModeState>): Promise<AutoModeState> {
    const root = store.root(session);
    const state: AutoModeState = { ...NO_MODE, ...root.info.autoMode, ...change };
    root.info.autoMode = state;
    store.touch(root);
    if (root !== session) await store.save(root);
    return state;
  }

  return {
    "GET /session": ({ directory }) => store.inDirectory(directory).map((session) => session.info),
    "POST /session": async ({ directory, body }) => {
      const { id: projectID } = await describeProject(directory);
      const title = isNonBlankText(body.title) ? { title: body.title } : {};
      const session = store.create({ directory, projectID, ...title });
      await store.save(session);
      return session.info;
    },
    "GET /session/status": ({ directory }) =>
      Object.fromEntries(
        store
          .inDirectory(directory)
          .map((session) => [session.info.id, turns.status(session)] as const)
          .filter(([, status]) => status.type !== "idle"),
      ),
    "DELETE /session/:id": async ({ params }) => {
      for (const session of family(store.get(params.id)).reverse()) {
        await turns.stop(session);
        shells.endOf(session.info.id);
        await store.remove(session);
      }
      return true;
    },
    "POST /session/:id/prompt_async": async ({ params, body }) => {
      const { parts, messageID } = body;
      const session = store.get(params.id);
      if (!Array.isArray(parts) || parts.length === 0 || !parts.every(isPromptPart)) {
        throw new HttpError(400, "parts must hold texts or files");
      }
      if (messageID !== undefined && !(typeof messageID === "string" && /^msg_[\w-]{1,120}$/.test(messageID))) {
        throw new HttpError(400, "messageID must begin with msg_");
      }
      await turns.accept(session, { parts, info: promptInfo(body), ...(messageID ? { messageID } : {}) });
    },
    ...sessionBound(store, {
      "GET /session/:id": ({ info }) => info,
      "PATCH /session/:id": (session, { body }) => {
        session.info.title = requiredText(body, "title");
        store.touch(session);
        return session.info;
      },
      "GET /session/:id/children": ({ info }) => store.children(info.id).map((child) => child.info),
      "GET /session/:id/todo": ({ todos }) => todos,
      "POST /session/:id/abort": (session) => turns.abort(session).then(() => true),
      "GET /session/:id/auto-mode": (session) => store.root(session).info.autoMode ?? NO_MODE,
      "POST /session/:id/auto-mode": (session, { body }) =>
        setMode(session, body.active === true ? { active: true, optIn: true } : { active: false }),
      "POST /session/:id/trust-mode": (session, { body }) =>
        setMode(session, body.active === true ? { trust: true, trustOptIn: true } : { trust: false }),
      "GET /session/:id/ultra": (session) => ultraOf(store.root(session)),
      "POST /session/:id/ultra": async (session, { body }) => {
        const root = store.root(session);
        root.info.ultraMode = body.enabled === true;
        store.touch(root);
        if (root !== session) await store.save(root);
        return ultraOf(root);
      },
    }),
  };
}
