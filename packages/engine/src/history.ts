import { basename } from "node:path";
import type { MessageEntry, MessagePart } from "@ostrel/protocol/engine";
import { boundPage, readHistoryContent } from "./boundedHistory";
import { type Call, HttpError, queryNumber, type Routes, requiredText } from "./http";
import type { EventHub } from "./hub";
import { createID, createMessageID } from "./ids";
import { pathInside, relativeTo } from "./paths";
import { type Session, type Store, sessionBound } from "./store";
import { visibleText } from "./summary";
import { readText, replaceText } from "./texts";
import type { Turns } from "./turns";

const MAX_PREVIEW_CHARACTERS = 2_048;
const MAX_PAGE = 200;

type ForkCode = "fork_unresolved_tools" | "fork_no_boundary" | "fork_busy";

function forkError(code: ForkCode, message: string): HttpError {
  return new HttpError(409, message, { name: "SessionForkError", data: { message, code } });
}

/** The messages before the boundary, with ids of their own and everything else unchanged. */
function copyMessages(
  messages: MessageEntry[],
  sessionID: string,
): { messages: MessageEntry[]; ids: Map<string, string> } {
  const ids = new Map(messages.map((message) => [message.info.id, createMessageID()]));
  const copied = structuredClone(messages).map(({ info, parts }): MessageEntry => {
    const id = ids.get(info.id) ?? info.id;
    const parentID = ids.get(info.parentID ?? "");
    return {
      info: { ...info, id, sessionID, ...(parentID === undefined ? {} : { parentID }) },
      parts: parts.map((part) => ({ ...part, id: createID("prt"), sessionID, messageID: id })),
    };
  });
  return { messages: copied, ids };
}

async function fork(store: Store, session: Session, boundary: string | undefined): Promise<object> {
  const end = boundary === undefined ? session.messages.length : indexOf(session, boundary);
  if (end < 0) throw forkError("fork_no_boundary", "The message to fork at isn't in this session");
  const source = session.messages.slice(0, end);
  const isOpen = (part: MessagePart) =>
    part.type === "tool" && (part.state.status === "running" || part.state.status === "pending");
  if (source.some((message) => message.parts.some(isOpen))) {
    throw forkError("fork_unresolved_tools", "A tool is still running");
  }
  if (source.some(({ info }) => info.role === "assistant" && info.time.completed === undefined)) {
    throw forkError("fork_busy", "The session is still answering");
  }
  const { revert: _, parentID: __, ...info } = session.info;
  const now = Date.now();
  const copy = store.create({
    ...info,
    id: createID("ses"),
    title: info.title.startsWith("New session - ") ? info.title : `${info.title} (fork)`,
    slug: `${info.slug}-fork`,
    time: { created: now, updated: now },
  });
  const { messages, ids } = copyMessages(source, copy.info.id);
  copy.messages = messages;
  copy.todos = structuredClone(session.todos);
  copy.changes = session.changes.flatMap((change) => {
    const messageID = ids.get(change.messageID);
    return messageID === undefined ? [] : [{ ...change, messageID }];
  });
  await store.save(copy);
  return {
    ...copy.info,
    copied: { messages: messages.length, parts: messages.reduce((sum, message) => sum + message.parts.length, 0) },
    source: { sessionID: session.info.id, boundaryMessageID: boundary },
  };
}

/** The newest entries before the call's cursor, oldest first. The cursor counts from the start: entries go at the end. */
function pageOf(entries: MessageEntry[], call: Call) {
  const end = Math.min(queryNumber(call, "cursor", entries.length, 0, Number.MAX_SAFE_INTEGER), entries.length);
  const start = Math.max(0, end - queryNumber(call, "limit", 100, 1, MAX_PAGE));
  const hasMore = start > 0;
  return { messages: entries.slice(start, end), hasMore, nextCursor: hasMore ? String(start) : null };
}

function timelineOf(session: Session, call: Call): object {
  const wanted = (call.query.get("query") ?? "").trim().toLowerCase();
  const filesOf = (parts: MessagePart[]) => parts.filter((part) => part.type === "file").length;
  const prompts = session.messages.filter(({ info, parts }) => {
    const text = info.role === "user" ? visibleText(parts) : undefined;
    return text?.toLowerCase().includes(wanted) && (text !== "" || filesOf(parts) > 0);
  });
  const { messages, ...more } = pageOf(prompts, call);
  const items = messages.reverse().map(({ info, parts }) => ({
    id: info.id,
    time: { created: info.time.created },
    preview: visibleText(parts).slice(0, MAX_PREVIEW_CHARACTERS),
    attachments: filesOf(parts),
  }));
  return { items, ...more };
}

function indexOf(session: Session, messageID: string | undefined): number {
  return session.messages.findIndex((message) => message.info.id === messageID);
}

export function historyRoutes(store: Store, hub: EventHub, turns: Turns): Routes {
  function refuseWhileBusy(session: Session): void {
    if (turns.isBusy(session)) throw new HttpError(409, "Session is busy");
  }

  /** Gives files another text, unless they now lead out of the workspace. */
  async function restore(session: Session, files: Map<string, string | null>): Promise<void> {
    const { directory } = session.info;
    for (const [path, text] of files) {
      await replaceText(await pathInside(directory, path), text);
      hub.publish(directory, "file.edited", { file: relativeTo(directory, path) });
    }
  }

  async function unrevert(session: Session): Promise<void> {
    for (const { path, before, after } of session.reverted) {
      const now = await readText(await pathInside(session.info.directory, path));
      // A text that was written after the revert exists nowhere else: it isn't overwritten.
      const isOwnWork = now !== null && now !== after && now !== before;
      if (isOwnWork) throw new HttpError(422, `${basename(path)} has changed since: move it away first`);
    }
    await restore(session, new Map(session.reverted.map((change) => [change.path, change.before])));
    session.reverted = [];
    delete session.info.revert;
  }

  async function revert(session: Session, messageID: string): Promise<void> {
    const from = indexOf(session, messageID);
    if (from < 0) throw new HttpError(404, "Message not found");
    if (session.info.revert) await unrevert(session);
    const later = new Set(session.messages.slice(from).map((message) => message.info.id));
    const files = new Map<string, string | null>();
    for (const change of session.changes) {
      if (later.has(change.messageID) && !files.has(change.path)) files.set(change.path, change.before);
    }
    // The files may now hold the user's own work: taking the revert back restores exactly these texts.
    session.reverted = await Promise.all(
      [...files].map(async ([path, after]) => ({
        messageID,
        path,
        before: await readText(await pathInside(session.info.directory, path)),
        after,
      })),
    );
    session.info.revert = { messageID };
    await store.save(session);
    await restore(session, files);
  }

  return sessionBound(store, {
    "GET /session/:id/message": ({ messages }, call) =>
      messages.slice(-queryNumber(call, "limit", messages.length, 1, Number.MAX_SAFE_INTEGER)),
    "GET /session/:id/message/page": ({ messages }, call) => {
      const page = pageOf(messages, call);
      return call.query.get("view") === "bounded-v1" ? boundPage(page) : page;
    },
    "GET /session/:id/history/content": ({ messages }, call) => readHistoryContent(messages, call),
    "GET /session/:id/message/:messageID": (session, { params }) => {
      const found = session.messages[indexOf(session, params.messageID)];
      if (!found) throw new HttpError(404, "Message not found");
      return found;
    },
    "GET /session/:id/timeline": timelineOf,
    "POST /session/:id/fork": (session, { body }) =>
      fork(store, session, typeof body.messageID === "string" ? body.messageID : undefined),
    "POST /session/:id/revert": async (session, { body }) => {
      refuseWhileBusy(session);
      await revert(session, requiredText(body, "messageID"));
      store.touch(session);
      return session.info;
    },
    "POST /session/:id/unrevert": async (session) => {
      refuseWhileBusy(session);
      await unrevert(session);
      store.touch(session);
      return session.info;
    },
    "POST /session/:id/queue/retract": (session, { body }) => {
      const messageID = requiredText(body, "messageID");
      const found = session.messages[indexOf(session, messageID)];
      const refuse = (status: number, reason: string, message: string) =>
        new HttpError(status, message, {
          name: "SessionPromptRetractError",
          data: { sessionID: session.info.id, messageID, reason },
        });
      if (found?.info.role !== "user") throw refuse(404, "not_found", "The prompt isn't in this session");
      if (!turns.withdraw(session, messageID)) throw refuse(409, "conflict", "The answer has begun");
      store.removeMessage(session, messageID);
      return found;
    },
  });
}
