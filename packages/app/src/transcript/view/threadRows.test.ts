import type { MessageInfo, MessagePart } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { answerMessage, textPart, toolPart, userMessage } from "../../../test/records";
import { buildTurnOwnership } from "../../session/turns/messageTurns";
import type { SessionErrorEntry } from "../../thread/models/records";
import { placeTimelineErrors } from "../timeline/errors";
import { type ConversationFacts, createConversationFactsReader } from "./conversationFacts";
import { createThreadRowsBuilder, type ThreadRows } from "./threadRows";
import { collectTurnRows } from "./turnRows";

const CONVERSATIONS = 50;
const STEPS = 30;

/** Numbers from 0 to 1 that are the same in each run. */
function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}

interface Conversation {
  readonly messages: MessageInfo[];
  readonly parts: Record<string, readonly MessagePart[]>;
  readonly errors: SessionErrorEntry[];
  readonly pendingTurnIDs: Set<string>;
  readonly verifiedIDs: Set<string>;
  readonly changed: Set<string>;
}

function newConversation(): Conversation {
  return {
    messages: [],
    parts: {},
    errors: [],
    pendingTurnIDs: new Set(),
    verifiedIDs: new Set(),
    changed: new Set(),
  };
}

/** One more thing happens, as the engine tells it: sometimes also to a turn that was long over. */
function go(on: Conversation, random: () => number): void {
  const { messages, parts, errors, changed } = on;
  const pick = <T>(list: readonly T[]): T | undefined => list[Math.floor(random() * list.length)];
  const number = messages.length + 1;
  const id = `msg_${String(number).padStart(4, "0")}`;
  const add = (message: MessageInfo, ...own: readonly MessagePart[]) => {
    messages.push(message);
    parts[id] = own.map((part, index) => ({ ...part, id: `${id}_${index}`, messageID: id }));
    changed.add(id);
  };
  const prompts = messages.filter(({ role }) => role === "user").map((message) => message.id);
  const latest = prompts.at(-1) ?? "";
  const launch = toolPart("task", { metadata: { background: true, taskId: id }, input: {} });
  const kind = latest === "" ? 0 : random();
  if (kind < 0.25) add(userMessage(id, number), textPart(`Question ${number}`));
  else if (kind < 0.45) {
    const finish = random() < 0.8 ? { finish: "tool-calls" as const } : {};
    add(answerMessage(id, number, { parentID: latest, ...finish }), textPart("Let me see"), toolPart("read"));
  } else if (kind < 0.65) add(answerMessage(id, number, { parentID: latest }), textPart(`Answer ${number}`));
  else if (kind < 0.7) add(answerMessage(id, number, { parentID: latest, finish: "tool-calls" }), launch);
  else if (kind < 0.75) {
    const error = { name: "APIError", data: { message: random() < 0.5 ? "Overloaded" : `Failure ${number}` } };
    add(answerMessage(id, number, { parentID: latest, error }));
  } else if (kind < 0.8) add(answerMessage(id, number, { parentID: pick(prompts) ?? "" }), textPart("Late"));
  else if (kind < 0.85) {
    const launches = Object.values(parts)
      .flat()
      .filter((part) => part.type === "tool" && part.tool === "task");
    const text = `orvane-background-task-reminder:\nBackground task ${pick(launches)?.messageID} (done)`;
    add(userMessage(id, number, random() < 0.3 ? { turn: "continuation" } : {}), textPart(text, { synthetic: true }));
  } else if (kind < 0.88) add(userMessage(id, number), { ...textPart(""), type: "compaction", auto: random() < 0.5 });
  else if (kind < 0.9) add(answerMessage(id, number, { parentID: latest, summary: true }), textPart("Summary"));
  else if (kind < 0.92) {
    const metadata = { kind: "peer-message", body: "Hello" };
    add(userMessage(id, number), textPart("Hello", { synthetic: true, metadata }));
  } else if (kind < 0.95) {
    const target =
      random() < 0.5 ? { turnID: pick(prompts) ?? "" } : random() < 0.5 ? { messageID: pick(messages)?.id ?? "" } : {};
    errors.push({ message: random() < 0.5 ? "Overloaded" : "Lost", time: number, ...target });
  } else if (kind < 0.97) {
    const old = pick(messages);
    if (old?.role !== "assistant") return;
    const more = random() < 0.5 ? textPart("More") : launch;
    parts[old.id] = [...(parts[old.id] ?? []), { ...more, id: `${old.id}_${number}`, messageID: old.id }];
    changed.add(old.id);
  } else if (kind < 0.985) {
    on.pendingTurnIDs.clear();
    if (random() < 0.7) on.pendingTurnIDs.add(pick(prompts) ?? "");
  } else on.verifiedIDs.add(pick(messages)?.id ?? "");
}

/** All that the rows say, in plain data. */
function read(shown: Omit<ThreadRows, "metadata" | "lastActivityRowByTurn" | "progressRowID">, ids: readonly string[]) {
  const { rows, errors, lastChangedID, ...lookups } = shown;
  const known = (lookup: { has(id: string): boolean }) => ids.filter((id) => lookup.has(id));
  return {
    rows,
    lastChangedID,
    errors: [...errors.byRow].sort(([a], [b]) => (a < b ? -1 : 1)),
    currentUnbound: errors.currentUnbound,
    failed: known(errors.failedTurnIDs),
    successful: known(errors.successfulTurnIDs),
    ...Object.fromEntries(
      Object.entries(lookups).map(([name, lookup]) => [
        name,
        "get" in lookup ? [...lookup].sort(([a], [b]) => (a < b ? -1 : 1)) : "has" in lookup ? known(lookup) : lookup,
      ]),
    ),
  };
}

test("rows that are made step by step are those of the whole conversation", () => {
  for (let seed = 1; seed <= CONVERSATIONS; seed += 1) {
    const random = randomNumbers(seed);
    const conversation = newConversation();
    const build = createThreadRowsBuilder();
    for (let step = 0; step < STEPS; step += 1) {
      go(conversation, random);
      const { messages, parts, errors: errorHistory } = conversation;
      const ownership = buildTurnOwnership(messages, parts);
      const latestTurnID = messages.findLast(({ role }) => role === "user")?.id;
      const busy = random() < 0.5;
      const input = {
        directory: "/work",
        isMain: true,
        parts,
        ownership,
        activeTurnID: busy ? latestTurnID : undefined,
        pendingTurnIDs: new Set(conversation.pendingTurnIDs),
        verifiedFinalMessageIDs: new Set(conversation.verifiedIDs),
      };
      const shown = build({
        ...input,
        messages: [...messages],
        latestTurnID,
        busy,
        outcome: { outcome: "none", hasLivePart: false, pausePresentation: false },
        errorHistory,
        liveError: undefined,
        recoveryInStatus: false,
        contentEpoch: "1",
        changedMessages: (since) => ({
          now: step,
          ...(since !== undefined && { messageIDs: new Set(conversation.changed) }),
        }),
      });
      conversation.changed.clear();

      const { boundaryID: _, add, ...whole } = collectTurnRows();
      add(messages, input);
      const errors = placeTimelineErrors({
        rows: whole.rows,
        ownership,
        messages,
        history: errorHistory,
        activeTurnID: input.activeTurnID,
        successfulFinalMessageIDs: whole.successfulMessageIDs,
        recoveryInStatus: false,
      });
      const { metadata, lastActivityRowByTurn, progressRowID, ...piecewise } = shown;
      const ids = messages.map(({ id }) => id);
      const [seen, wanted] = [read(piecewise, ids), read({ ...whole, errors }, ids)];
      // The texts are compared first: that is much quicker, and says less.
      if (JSON.stringify(seen) !== JSON.stringify(wanted)) {
        expect(seen, `conversation ${seed}, step ${step}`).toEqual(wanted);
      }
    }
  }
});

/** The facts as plain data. */
function readFacts({ ownership, compactions, launching, specifying }: ConversationFacts) {
  const { add: _, ...owners } = ownership;
  const idsOf = (messages: readonly MessageInfo[]) => messages.map(({ id }) => id);
  return {
    owners: Object.entries(owners).map(([name, found]) => [name, [...found].sort()]),
    compactions: compactions.map(([index, { id }]) => [index, id]),
    launching: idsOf(launching),
    specifying: idsOf(specifying),
  };
}

test("what is gathered step by step from a long conversation is what all of its messages say", () => {
  for (let seed = 1; seed <= 5; seed += 1) {
    const random = randomNumbers(seed);
    const conversation = newConversation();
    const gather = createConversationFactsReader();
    for (let step = 0; step < 400; step += 1) {
      go(conversation, random);
      const { messages, parts, changed } = conversation;
      // Now and then the conversation is taken back.
      if (random() < 0.01) messages.length = Math.ceil(messages.length * random());
      const input = { messages: [...messages], parts, contentEpoch: "1" };
      const changedMessages = (since: number | undefined) => ({
        now: step,
        ...(since !== undefined && { messageIDs: new Set(changed) }),
      });
      const seen = readFacts(gather({ ...input, changedMessages }));
      changed.clear();
      const wanted = readFacts(createConversationFactsReader()({ ...input, changedMessages: () => ({ now: step }) }));
      if (JSON.stringify(seen) !== JSON.stringify(wanted)) {
        expect(seen, `conversation ${seed}, step ${step}`).toEqual(wanted);
      }
    }
  }
});
