import type { ContextUsage, MessageInfo, Peer, SessionGoal } from "@ostrel/protocol/engine";
import { stringOrEmpty } from "@ostrel/protocol/records";
import { COMMANDS } from "./catalogue";
import { type Call, HttpError, type Routes, requiredText } from "./http";
import type { EventHub } from "./hub";
import { createMessageID } from "./ids";
import { promptInfo } from "./sessions";
import { type Session, type Store, sessionBound } from "./store";
import { tokensOf, visibleText } from "./summary";
import { DEFAULT_MODEL, type Turns } from "./turns";

const CONTEXT_TOKENS = 200_000;
const MAX_PEERS = 100;
const GOAL_TURNS = 10;

export interface Conversation {
  /** Judges the session's goal, and tells the sessions that wait for this one. */
  onTurnEnd(session: Session, user: MessageInfo, failed: boolean): void;
  routes: Routes;
}

export interface ConversationParts {
  store: Store;
  hub: EventHub;
  turns: Turns;
  setSignedIn(signedIn: boolean): Promise<void>;
}

/** What can be asked of a conversation beside its turns: goals, summaries, side questions, letters, commands. */
export function createConversation({ store, hub, turns, setSignedIn }: ConversationParts): Conversation {
  /** For each session the ids of those that want to know when it is idle. */
  const subscribers = new Map<string, Set<string>>();

  function publishGoal(session: Session, kind: "updated" | "judging" | "judged" | "paused"): void {
    const { id: sessionID, directory } = session.info;
    hub.publish(directory, `session.goal.${kind}`, { sessionID, goal: session.goal });
    store.changed(session);
  }

  function changeGoal(session: Session, change: Partial<SessionGoal>): void {
    if (!session.goal) throw new HttpError(400, "This conversation has no goal");
    const updated = Math.max(Date.now(), session.goal.time.updated + 1);
    session.goal = { ...session.goal, ...change, time: { ...session.goal.time, ...change.time, updated } };
  }

  function judgeGoal(session: Session): void {
    if (session.goal?.status !== "active") return;
    const lastJudgedMessageID = session.messages.findLast((message) => message.info.role === "assistant")?.info.id;
    changeGoal(session, { turns: session.goal.turns + 1, ...(lastJudgedMessageID ? { lastJudgedMessageID } : {}) });
    publishGoal(session, "judging");
    const now = Date.now();
    changeGoal(session, { status: "done", time: { ...session.goal.time, completed: now } });
    publishGoal(session, "judged");
  }

  const refOf = (session: Session) => Buffer.from(session.info.id.slice(-3)).toString("hex");

  function peerOf(session: Session): Peer {
    const { id, parentID, directory, title, slug } = session.info;
    const kind = parentID === undefined ? "peer" : "subagent";
    return { id, kind, status: turns.status(session).type, directory, name: title, slug, ref: refOf(session) };
  }

  function sendLetter(from: Session, to: Session, body: string): Promise<MessageInfo> {
    const { id, title } = from.info;
    const messageID = createMessageID();
    const origin = { kind: "peer", from: id, fromName: title, fromRef: refOf(from), msgID: messageID };
    const metadata = { kind: "peer-message", origin, body };
    return turns.accept(to, {
      messageID,
      parts: [{ type: "text", synthetic: true, text: `Message from “${title}”:\n${body}`, metadata }],
      steps: [{ say: `I have read the message from “${title}”.` }],
    });
  }

  function notifySubscribers(session: Session): void {
    const waiting = subscribers.get(session.info.id);
    subscribers.delete(session.info.id);
    const time = new Date().toTimeString().slice(0, 5);
    const display = `[Cross-session idle notice] "${session.info.title}" is idle now; it finished a turn at ${time}.`;
    for (const id of waiting ?? []) {
      const target = store.sessions.get(id);
      if (!target) continue;
      turns.post(target, {
        parts: [{ type: "text", synthetic: true, text: display, metadata: { kind: "peer-notice", display } }],
        steps: [{ say: `“${session.info.title}” has finished.` }],
      });
    }
  }

  async function summarize(session: Session, model: { providerID: string; modelID: string }): Promise<boolean> {
    if (turns.isBusy(session) || session.messages.length === 0) return false;
    const asked = session.messages.flatMap(({ info, parts }) => (info.role === "user" && visibleText(parts)) || []);
    await turns.accept(session, {
      parts: [{ type: "compaction", auto: false }],
      info: { turn: "control", model },
      reply: { summary: true, mode: "compaction", agent: "compaction" },
      steps: [{ say: `The conversation so far:\n\n${asked.map((text) => `- ${text}`).join("\n")}`, cps: 4_000 }],
    });
    return true;
  }

  function contextOf(session: Session, { query }: Call): ContextUsage {
    const tokens = session.messages.reduce((sum, message) => sum + tokensOf(message.parts), 0);
    const category = (id: ContextUsage["categories"][number]["id"], name: string, size: number) => ({
      id,
      tokens: size,
      items: [{ name, tokens: size }],
    });
    const categories = [
      category("system", "Instructions", 2_000),
      category("tools", "Tools", 3_000),
      category("conversation", "Messages", tokens),
    ];
    const total = categories.reduce((sum, each) => sum + each.tokens, 0);
    return {
      agent: query.get("agent") ?? "build",
      model: {
        providerID: query.get("providerID") ?? DEFAULT_MODEL.providerID,
        modelID: query.get("modelID") ?? DEFAULT_MODEL.modelID,
        limit: { context: CONTEXT_TOKENS, output: 32_000 },
      },
      total,
      source: "estimate",
      estimated: total,
      calibration: 1,
      categories,
      compaction: {
        auto: true,
        count: session.messages.filter(({ info }) => info.role === "assistant" && info.summary === true).length,
        threshold: CONTEXT_TOKENS * 0.8,
      },
    };
  }

  async function runCommand(session: Session, call: Call): Promise<boolean> {
    const name = requiredText(call.body, "command").trim().toLowerCase();
    if (name === "login" || name === "logout") {
      await setSignedIn(name === "login");
      return true;
    }
    if (!COMMANDS.some((command) => command.name === name)) throw new HttpError(404, `There is no command ${name}`);
    const { arguments: rest, model, ...body } = call.body;
    const [, providerID, modelID] = /^([^/]+)\/(.+)$/.exec(typeof model === "string" ? model : "") ?? [];
    const info = promptInfo({ ...body, ...(providerID && modelID ? { model: { providerID, modelID } } : {}) });
    const words = typeof rest === "string" ? rest : "";
    // A change is named after its first line, not after the command.
    const text = (name === "spec" && words.trim()) || `${name} ${words}`.trim();
    await turns.accept(session, { parts: [{ type: "text", text }], info });
    return true;
  }

  return {
    onTurnEnd(session, user, failed) {
      if (user.turn !== "control" && !failed) judgeGoal(session);
      notifySubscribers(session);
    },
    routes: {
      "GET /goal": ({ query }) => store.get(query.get("sessionID") ?? "").goal,
      "POST /goal": async ({ body }) => {
        const session = store.get(requiredText(body, "sessionID"));
        if (body.action === "status") return { goal: session.goal };
        if (body.action === "clear") session.goal = null;
        else if (body.action === "pause") changeGoal(session, { status: "paused", reason: "Goal paused by user." });
        else if (body.action === "resume") changeGoal(session, { status: "active", reason: "" });
        else {
          const now = Date.now();
          const objective = requiredText(body, "objective");
          const time = { created: now, updated: now };
          session.goal = {
            sessionID: session.info.id,
            objective,
            status: "active",
            turns: 0,
            maxTurns: GOAL_TURNS,
            time,
          };
        }
        const { goal } = session;
        publishGoal(session, body.action === "pause" ? "paused" : "updated");
        await store.save(session);
        return { goal };
      },
      ...sessionBound(store, {
        "POST /session/:id/command": runCommand,
        "POST /session/:id/summarize": (session, { body }) => {
          const { providerID = DEFAULT_MODEL.providerID, modelID = DEFAULT_MODEL.modelID } = body;
          return summarize(session, { providerID: String(providerID), modelID: String(modelID) });
        },
        "GET /session/:id/context": contextOf,
        "GET /session/:id/btw": ({ sideQuestions }) => ({ entries: sideQuestions }),
        "POST /session/:id/btw": ({ info, sideQuestions }, { body }) => {
          const question = requiredText(body, "question");
          const now = Date.now();
          const answer = `There is no model here to answer it. You asked: ${question}`;
          const entry = {
            id: createMessageID(),
            sessionID: info.id,
            question,
            answer,
            time: { created: now, completed: now },
          };
          sideQuestions.push(entry);
          return { entry, entries: sideQuestions };
        },
        "DELETE /session/:id/btw": (session) => {
          session.sideQuestions = [];
          return { entries: [] };
        },
        "GET /session/:id/peers": (session) => {
          const others = [...store.sessions.values()].filter((each) => each !== session && !each.info.parentID);
          others.sort((a, b) => b.info.time.updated - a.info.time.updated);
          return {
            subagents: store.children(session.info.id).map(peerOf),
            peers: others.slice(0, MAX_PEERS).map(peerOf),
          };
        },
        "POST /session/:id/peers/send": async (from, { body }) => {
          const to = store.get(requiredText(body, "to"));
          const targetSessionID = to.info.id;
          if (to === from) throw new HttpError(400, "A conversation can't write to itself");
          const message = stringOrEmpty(body.message).trim();
          if (message === "" && body.notifyWhenIdle !== true) throw new HttpError(400, "There is nothing to send");
          const wasBusy = turns.isBusy(to);
          const sent = message === "" ? undefined : await sendLetter(from, to, message);
          if (body.notifyWhenIdle === true) {
            const waiting = subscribers.get(targetSessionID) ?? new Set();
            subscribers.set(targetSessionID, waiting.add(from.info.id));
            if (!turns.isBusy(to)) notifySubscribers(to);
          }
          const status = sent ? (wasBusy ? "queued" : "delivered") : "subscribed";
          return { success: true, status, targetSessionID, msgID: sent?.id };
        },
      }),
    },
  };
}
