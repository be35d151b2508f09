import { createEmitter } from "@ostrel/protocol/collections";
import { type ComposerAttachment, mergeLocalAttachments } from "../../thread/models/attachments";
import type { SpecAction } from "../../thread/models/specAction";
import { whenPageStays } from "../../util/leavingPage";
import { joinDrafts } from "../drafts/composerDraft";
import { returnDraft } from "../drafts/returnedDraft";
import { returnReasonOf } from "./refusal";

/** A prompt that has left a composer and isn't in the send queue yet. */
export interface OutboxItem {
  readonly text: string;
  /** Including files that were still being read. */
  readonly attachments: Promise<readonly ComposerAttachment[]>;
  readonly mentions: readonly string[];
  readonly refinement: SpecAction | undefined;
  /** Resolves when the queue has it. */
  readonly deliver: (line: OutboxLine) => Promise<void>;
  /** Called when the prompt has been delivered or given back. */
  readonly onEnd: () => void;
}

export interface OutboxLine {
  readonly directory: string;
  /** Empty until the conversation exists. */
  sessionID: string;
  /** The user has stopped the conversation meanwhile: what comes from here waits in the queue. */
  isStopped: boolean;
  items: readonly OutboxItem[];
}

const NO_ITEMS: readonly OutboxItem[] = [];

async function giveBack({ directory, sessionID }: OutboxLine, items: readonly OutboxItem[], error: unknown) {
  const attachments = await Promise.all(items.map((item) => item.attachments));
  returnDraft({
    directory,
    sessionID,
    draft: items.reduce((text, item) => joinDrafts(text, item.text), ""),
    attachments: attachments.reduce<readonly ComposerAttachment[]>(mergeLocalAttachments, []),
    filePaths: [...new Set(items.flatMap(({ mentions }) => mentions))],
    refinement: items[0]?.refinement,
    ...returnReasonOf(error),
  });
}

/**
 * Delivers what was sent from one composer one after the other. When one fails, those behind it come back with it: they
 * may build on it. A line goes on when the user has gone elsewhere.
 */
function createOutbox() {
  const lines = new Map<string, OutboxLine>();
  const changes = createEmitter();

  const work = async (line: OutboxLine) => {
    for (let [item] = line.items; item; [item] = line.items) {
      let ended: readonly OutboxItem[] = [item];
      try {
        await item.deliver(line);
      } catch (error) {
        await whenPageStays();
        ended = line.items;
        await giveBack(line, ended, error);
      }
      line.items = line.items.slice(ended.length);
      for (const each of ended) each.onEnd();
      if (line.items.length === 0) for (const [key, each] of lines) if (each === line) lines.delete(key);
      changes.emit();
    }
  };

  return {
    subscribe: changes.on,
    isBusy: (key: string) => lines.has(key),
    /** What has left the composer and isn't in the queue yet. */
    itemsFrom: (key: string) => lines.get(key)?.items ?? NO_ITEMS,
    send(key: string, place: Pick<OutboxLine, "directory" | "sessionID">, item: OutboxItem): void {
      const known = lines.get(key);
      if (known) {
        known.items = [...known.items, item];
        changes.emit();
        return;
      }
      const line: OutboxLine = { ...place, isStopped: false, items: [item] };
      lines.set(key, line);
      changes.emit();
      void work(line);
    },
    /** What is sent under this key from now on joins the line. */
    open(key: string, line: OutboxLine): void {
      lines.set(key, line);
      changes.emit();
    },
    stop(key: string): void {
      const line = lines.get(key);
      if (line) line.isStopped = true;
    },
    /** Calls `run` once nothing that was sent under this key is in the outbox any more. */
    whenIdle(key: string, run: () => void): void {
      const check = () => {
        if (lines.has(key)) return;
        stop();
        run();
      };
      const stop = changes.on(check);
      check();
    },
  };
}

export const outbox = createOutbox();
