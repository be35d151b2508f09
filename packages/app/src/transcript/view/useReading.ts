import { useCallback, useEffect, useMemo, useState } from "react";
import type { DisclosurePolicy } from "../../activity/model/status";
import {
  consumeFocusedBackgroundTask,
  onFocusBackgroundTask,
  peekFocusedBackgroundTask,
} from "../../state/paneRequests";
import { sendQueue } from "../../state/sendQueue";
import { findTaskMessageID } from "../../thread/models/tasks/launches";
import { useLatest } from "../../ui/hooks";
import { rowContentFingerprint } from "../rows/base/fingerprints";
import { readingPositions } from "../rows/base/geometry";
import { resolveRestoreAnchor } from "../scroll/anchors";
import type { TranscriptScroller } from "../scroll/following";
import { type TranscriptScroll, useTranscriptScroll } from "../scroll/useTranscriptScroll";
import type { TranscriptRow } from "../timeline/rows";
import type { ThreadModel } from "./useThreadModel";

/** How long a task's card may take to show once its message is in view. */
const TASK_CARD_WAIT_MS = 3_000;

export interface ReadingInput {
  readonly model: ThreadModel;
  readonly directory: string;
  readonly sessionID: string;
  /** Whose reading position it is. */
  readonly positionKey: string;
  /** Changes with the prompts that are on their way. */
  readonly pendingFingerprint: string;
  readonly loadOlder: () => void;
}

export interface Reading {
  readonly scroll: TranscriptScroll;
  /** What the reader has opened or closed, by `disclosureKeyOfRow`. */
  readonly policies: ReadonlyMap<string, DisclosurePolicy>;
  readonly setDisclosurePolicy: (key: string, policy: DisclosurePolicy) => void;
  readonly revealMessage: (messageID: string) => Promise<boolean>;
}

/**
 * The key under which an opened or closed row is remembered. All rows of a turn's work share it, until the turn is
 * continued after an answer.
 */
export function disclosureKeyOfRow(sessionID: string, row: TranscriptRow): string {
  if (row.kind === "message") return `${sessionID}:${row.message.parentID ?? row.message.id}`;
  const key = `${sessionID}:${row.turnID}`;
  return row.continuationID === undefined ? key : `${key}:${row.continuationID}`;
}

/** Where the reader is in the conversation, and what he has unfolded there. It is remembered when he leaves. */
export function useReading(input: ReadingInput): Reading {
  const { model, directory, sessionID, positionKey, pendingFingerprint, loadOlder } = input;
  const { rows: shownRows, rowIDByMessageID, metadata, historyWindow, hydrated, running } = model;
  const [restore] = useState(() => {
    const position = readingPositions.get(positionKey);
    return position?.kind === "anchor" && position.userInitiated ? position : undefined;
  });
  const [policies, setPolicies] = useState<ReadonlyMap<string, DisclosurePolicy>>(
    () => new Map(restore?.turnPolicy ? [[restore.turnPolicy.key, restore.turnPolicy.policy]] : []),
  );
  const setDisclosurePolicy = useCallback((key: string, policy: DisclosurePolicy) => {
    setPolicies((current) => (current.get(key) === policy ? current : new Map(current).set(key, policy)));
  }, []);

  const remember = (scroller: TranscriptScroller) => {
    const position = scroller.readingPosition();
    if (!position) return;
    const row = position.kind === "anchor" ? shownRows[metadata.rowIndexByID.get(position.rowID) ?? -1] : undefined;
    const key = row && disclosureKeyOfRow(sessionID, row);
    const policy = key === undefined ? undefined : policies.get(key);
    readingPositions.set(
      positionKey,
      position.kind === "anchor" && key !== undefined && policy
        ? { ...position, turnPolicy: { key, policy } }
        : position,
    );
  };
  const rows = useMemo(
    () => ({
      rowIDs: metadata.rowIDs,
      rowIndexByID: metadata.rowIndexByID,
      rowIDByMessageID,
    }),
    [metadata, rowIDByMessageID],
  );
  const scroll = useTranscriptScroll({
    sessionID,
    sequenceKey: metadata.sequenceFingerprint,
    boundaryKey: [metadata.sequenceFingerprint, model.revertMessageID, pendingFingerprint].join(":"),
    rows,
    hydrated,
    running,
    lastRowContent: () => {
      const row = shownRows.at(-1);
      const { liveTodos, viewParts } = model;
      const liveTodoByMessageID = new Map(liveTodos ? [[liveTodos.messageID, liveTodos]] : []);
      return row ? rowContentFingerprint({ row, partsByMessageID: viewParts, liveTodoByMessageID }) : "";
    },
    canLoadOlder: historyWindow.hasOlder && !historyWindow.loading && historyWindow.error === undefined,
    restoreTarget: () => {
      if (!restore) return { state: "missing" };
      const idsOf = (messages: readonly { readonly id: string }[]) => new Set(messages.map(({ id }) => id));
      const messages = { visible: idsOf(model.visibleMessages), view: idsOf(model.viewMessages) };
      return resolveRestoreAnchor(restore, rows, messages);
    },
    restore,
    loadOlder,
    onLeave: remember,
  });
  const { scroller } = scroll;

  const latest = useLatest(model);
  const revealMessage = useCallback(
    (messageID: string): Promise<boolean> => {
      const { rows: now, rowIDByMessageID: rowIDs, metadata: places } = latest.current;
      const rowID = rowIDs.get(messageID) ?? "";
      const row = now[places.rowIndexByID.get(rowID) ?? -1];
      // The message may be in a closed disclosure.
      if (row) setDisclosurePolicy(disclosureKeyOfRow(sessionID, row), "user-open");
      return scroller.revealMessage(messageID);
    },
    [latest, scroller, sessionID, setDisclosurePolicy],
  );
  useEffect(
    () =>
      sendQueue.onEnqueue((queueDirectory, queueSessionID) => {
        if (queueDirectory !== directory || queueSessionID !== sessionID) return;
        // The view goes to the end, where the answer will appear. While the agent is busy, the prompt waits above the
        // composer instead.
        if (latest.current.status === "idle") scroller.jumpToLatest();
      }),
    [latest, scroller, directory, sessionID],
  );
  useEffect(() => {
    let answered: string | undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const finish = () => {
      clearTimeout(timer);
      if (answered !== undefined) consumeFocusedBackgroundTask(answered);
    };
    const reveal = async (taskID: string | undefined) => {
      const { viewMessages, viewParts } = latest.current;
      const messageID = taskID && findTaskMessageID(taskID, viewMessages, viewParts);
      if (!messageID) return;
      answered = taskID;
      // The request ends after a while even if the task's card doesn't appear: else each visit would scroll here again.
      if (await revealMessage(messageID)) timer = setTimeout(finish, TASK_CARD_WAIT_MS);
    };
    if (hydrated) void reveal(peekFocusedBackgroundTask());
    const stop = onFocusBackgroundTask((taskID) => void reveal(taskID));
    return () => {
      stop();
      finish();
    };
  }, [latest, revealMessage, hydrated]);
  return { scroll, policies, setDisclosurePolicy, revealMessage };
}
