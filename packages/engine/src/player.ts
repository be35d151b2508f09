import { setImmediate as nextTurnOfLoop } from "node:timers/promises";
import { abortableWait } from "@ostrel/protocol/async";
import type {
  Fields,
  MessageEntry,
  PermissionRequest,
  ReasoningPart,
  TextPart,
  ToolPart,
  ToolState,
} from "@ostrel/protocol/engine";
import type { EventHub } from "./hub";
import { createID } from "./ids";
import { isApproved, planQuestion, readPrompt } from "./intents";
import { type Requests, recordedAnswers } from "./requests";
import type { Outcome, QuestionStep, Step, ToolStep } from "./steps";
import type { Session, Store } from "./store";
import { closingText } from "./talk";
import type { Tasks } from "./tasks";
import type { PreparedCall, Tools } from "./tools";
import { type Turn, TurnFailure, type Turns } from "./turns";
import type { Workflows } from "./workflow";

const CHARACTERS_PER_SECOND = 400;
/** Text grows by pieces of this many characters, as a model's does. */
const PIECE_CHARACTERS = 4;

export interface PlayerParts {
  store: Store;
  hub: EventHub;
  requests: Requests;
  tools: Tools;
  turns: Pick<Turns, "setStatus">;
  /** Steps that a test has queued for the session. */
  takeSteps(session: Session): Step[] | undefined;
  delegate: Tasks["delegate"];
  startWorkflow: Workflows["start"];
}

export interface Player {
  play(turn: Turn): Promise<void>;
}

export function createPlayer(parts: PlayerParts): Player {
  const { store, hub, requests, tools, turns } = parts;

  function entryOf(turn: Turn): MessageEntry | undefined {
    return turn.session.messages.findLast((message) => message.info.id === turn.reply.id);
  }

  /** Begins a new message for text that follows a tool call. */
  function openText(turn: Turn): void {
    if (entryOf(turn)?.parts.some((part) => part.type === "tool")) turn.nextReply();
  }

  function partKey(turn: Turn) {
    return { id: createID("prt"), sessionID: turn.session.info.id, messageID: turn.reply.id };
  }

  async function write(turn: Turn, type: "text" | "reasoning", text: string, speed = CHARACTERS_PER_SECOND) {
    openText(turn);
    const start = Date.now();
    const part: (TextPart | ReasoningPart) & { time: { start: number; end?: number } } = {
      ...partKey(turn),
      type,
      text: "",
      time: { start },
    };
    const characters = Array.from(text);
    const step = speed === 0 ? Math.max(1, characters.length) : PIECE_CHARACTERS;
    for (let sent = 0; sent < characters.length; sent += step) {
      const delta = characters.slice(sent, sent + step).join("");
      part.text += delta;
      store.putPart(turn.session, part, delta);
      const wait = speed === 0 ? 0 : start + ((sent + step) * 1000) / speed - Date.now();
      if (wait > 0) await abortableWait(wait, turn.signal);
    }
    turn.signal.throwIfAborted();
    part.time.end = Date.now();
    store.putPart(turn.session, part);
  }

  /** Auto mode asks for commands only, trust mode for nothing. */
  function mustAsk(turn: Turn, tool: string): boolean {
    const mode = store.root(turn.session).info.autoMode;
    return mode?.trust !== true && (mode?.active !== true || tool === "bash");
  }

  function permissionFor(
    turn: Turn,
    part: ToolPart,
    ask: ToolStep["ask"],
    prepared: PreparedCall,
  ): Omit<PermissionRequest, "id" | "sessionID"> | undefined {
    const wanted = ask === undefined ? prepared.permission !== undefined && mustAsk(turn, part.tool) : ask !== false;
    if (!wanted) return undefined;
    return {
      permission: part.tool,
      patterns: [prepared.title],
      always: [prepared.title],
      metadata: {},
      ...prepared.permission,
      ...(typeof ask === "object" ? ask : {}),
      tool: { messageID: part.messageID, callID: part.callID },
    };
  }

  /** Shows a tool call from its beginning to its end. `prepare` gives the function that does its work. */
  async function callTool(
    turn: Turn,
    { tool, input, ask }: Pick<ToolStep, "tool" | "input" | "ask">,
    prepare: (part: ToolPart, report: (metadata: Fields) => void) => Promise<PreparedCall>,
  ): Promise<Outcome> {
    const { session, signal } = turn;
    const part: ToolPart = {
      ...partKey(turn),
      type: "tool",
      tool,
      callID: createID("call"),
      state: { status: "pending", input },
    };
    const show = (state: ToolState) => {
      part.state = state;
      store.putPart(session, part);
    };
    store.putPart(session, part);
    const start = Date.now();
    let title = tool;
    let metadata: Fields = {};
    const running = () => show({ status: "running", input, title, metadata, time: { start } });
    show({ status: "running", input, time: { start } });
    const fail = (error: string) => show({ status: "error", input, error, metadata, time: { start, end: Date.now() } });
    try {
      const prepared = await prepare(part, (more) => {
        metadata = { ...metadata, ...more };
        if (part.state.status === "running") running();
      });
      // Checked here, since the steps below only notice a stop that comes later.
      signal.throwIfAborted();
      title = prepared.title;
      running();
      const permission = permissionFor(turn, part, ask, prepared);
      const answer = permission ? await requests.permission(session, permission, signal) : undefined;
      if (answer?.reply === "reject") {
        const note = answer.message;
        fail(note ? `The user rejected this call with a note: ${note}` : "The user rejected this call");
        return { tool, title, result: "rejected", ...(note === undefined ? {} : { detail: note }) };
      }
      // Saved before it runs, so that after a crash the call is known and reads as cut off.
      await store.save(session);
      signal.throwIfAborted();
      const result = await prepared.run();
      signal.throwIfAborted();
      metadata = { ...metadata, ...result.metadata };
      const { output, attachments } = result;
      const time = { start, end: Date.now() };
      title = result.title ?? title;
      show({ status: "completed", input, output, title, metadata, time, ...(attachments ? { attachments } : {}) });
      return { tool, title, result: result.failed ? "failed" : "completed", ...detailOf(output) };
    } catch (error) {
      if (signal.aborted) throw error;
      const detail = error instanceof Error ? error.message : String(error);
      fail(detail);
      return { tool, title, result: "failed", detail };
    }
  }

  async function prepareTool(
    turn: Turn,
    step: ToolStep,
    part: ToolPart,
    report: (metadata: Fields) => void,
  ): Promise<PreparedCall> {
    const { session, signal, user } = turn;
    if (step.output === undefined && step.error === undefined) {
      const tool = Object.hasOwn(tools, step.tool) ? tools[step.tool] : undefined;
      if (!tool) throw new Error(`This engine has no tool ${step.tool}`);
      const { messageID, callID } = part;
      return tool({ session, userID: user.id, messageID, callID, input: step.input, signal, report });
    }
    return {
      title: typeof step.metadata?.title === "string" ? step.metadata.title : step.tool,
      async run() {
        report(step.metadata ?? {});
        await abortableWait(step.ms ?? 0, signal);
        if (step.error !== undefined) throw new Error(step.error);
        return {
          output: step.output ?? "",
          metadata: step.metadata ?? {},
          ...(step.attachments ? { attachments: step.attachments } : {}),
        };
      },
    };
  }

  async function prepareQuestion(
    turn: Turn,
    part: ToolPart,
    { ask, timeoutMs, kind = "ordinary", by }: QuestionStep,
    onAnswer?: (answers: string[][] | undefined) => void,
  ): Promise<PreparedCall> {
    const asked = { questions: ask, kind, tool: { messageID: part.messageID, callID: part.callID } };
    return {
      title: ask[0]?.header ?? "Question",
      async run() {
        if (timeoutMs !== undefined) {
          requests.timedQuestion(turn.session, asked, timeoutMs);
          return { output: "The question is asked. Work goes on until the answer comes.", metadata: {} };
        }
        const given = await requests.question(turn.session, asked, turn.signal);
        onAnswer?.(given);
        if (!given) return { title: "Question dismissed", output: "The user dismissed the question", metadata: {} };
        const answers = recordedAnswers(ask, given);
        const lines = ask.map(({ question }, index) => `${question} ${answers[index]?.join(", ") ?? ""}`);
        return { output: by?.output ?? lines.join("\n"), metadata: by?.metadata ?? { answers } };
      },
    };
  }

  /** Plays one step; tells how a tool call went. */
  async function playStep(turn: Turn, step: Step): Promise<Outcome | undefined> {
    const { session, signal } = turn;
    signal.throwIfAborted();
    if ("tool" in step) return callTool(turn, step, (part, report) => prepareTool(turn, step, part, report));
    if ("say" in step) await write(turn, "text", step.say, step.cps);
    else if ("think" in step) await write(turn, "reasoning", step.think, step.cps);
    else if ("ask" in step) {
      const { tool, input } = step.by ?? { tool: "question", input: { questions: step.ask } };
      return callTool(turn, { tool, input, ask: false }, (part) => prepareQuestion(turn, part, step));
    } else if ("task" in step) {
      const { agent = "general", description, background = false } = step;
      const input = { subagent_type: agent, description, prompt: description, background };
      return callTool(turn, { tool: "task", input, ask: false }, (part, report) =>
        parts.delegate(turn, part, step, report),
      );
    } else if ("workflow" in step) {
      const input = { title: step.workflow.title };
      return callTool(turn, { tool: "workflow_start", input, ask: false }, () => parts.startWorkflow(turn, step));
    } else if ("retry" in step) {
      turns.setStatus(session, { type: "retry", attempt: 1, next: Date.now() + step.inMs, message: step.retry });
      await abortableWait(step.inMs, signal);
      turns.setStatus(session, { type: "busy" });
    } else if ("fail" in step) throw new TurnFailure(step.fail);
    else if ("wait" in step) await abortableWait(step.wait, signal);
    else if ("emit" in step) {
      const own = step.emit.startsWith("session.") ? { sessionID: session.info.id } : {};
      hub.send(session.info.directory, step.emit, { ...own, ...step.properties });
      await nextTurnOfLoop(); // readers get their chance to read
    } else if (typeof step.exit === "number") process.exit(step.exit);
    else process.kill(process.pid, step.exit);
    return undefined;
  }

  /** In plan mode nothing runs before the user has approved the plan. */
  async function mayStart(turn: Turn): Promise<boolean> {
    const question = planQuestion(turn);
    if (!question) return true;
    let approved = false;
    await callTool(turn, { tool: "plan_exit", input: { questions: [question] }, ask: false }, (part) =>
      prepareQuestion(turn, part, { ask: [question] }, (answers) => {
        approved = isApproved(answers);
      }),
    );
    return approved;
  }

  return {
    async play(turn) {
      const given = turn.steps ?? parts.takeSteps(turn.session);
      if (!given && !(await mayStart(turn))) {
        await write(turn, "text", "All right, nothing has been done. Type the lines of a new plan.");
        return;
      }
      const steps = given ?? (await readPrompt(turn));
      const outcomes: Outcome[] = [];
      for (const step of steps) {
        if ("tool" in step && step.onlyAfterSuccess && outcomes.at(-1)?.result !== "completed") continue;
        const outcome = await playStep(turn, step);
        if (outcome) outcomes.push(outcome);
        // A refusal ends the turn; with a note the agent goes on with it.
        if (outcome?.result === "rejected" && outcome.detail === undefined) break;
      }
      const last = entryOf(turn);
      if (!last?.parts.some((part) => part.type === "text") || last.parts.some((part) => part.type === "tool")) {
        await write(turn, "text", closingText(outcomes));
      }
    },
  };
}

function detailOf(output: string | Fields): { detail?: string } {
  return typeof output === "string" ? { detail: output } : {};
}
