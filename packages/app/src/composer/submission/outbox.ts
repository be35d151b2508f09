import { createEmitter } from "@ostrel/protocol/collections";
import { type ComposerAttachment, mergeLocalAttachments } from "../../thread/models/attachments";
import type { SpecAction } from "../../thread/models/specAction";
import { unlessLeavingPage } from "../../util/leavingPage";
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
  /** Resolves when the send queue has it. */
  readonly deliver: (queue: OutboxQueue) => Promise<void>;
  /** Called when the prompt has been delivered or given back. */
  readonly onEnd: () => void;
}

export interface OutboxQueue {
  readonly directory: string;
  /** Empty until the conversation exists. */
  sessionID: string;
  /** The user has stopped the conversation meanwhile: what comes from here waits in the send queue. */
  isStopped: boolean;
  items: readonly OutboxItem[];
}

const NO_ITEMS: readonly OutboxItem[] = [];

async function giveBack({ directory, sessionID }: OutboxQueue, items: readonly OutboxItem[], error: unknown) {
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
 * may build on it. The queue goes on when the user has gone elsewhere.
 */
function createOutbox() {
  const queues = new Map<string, OutboxQueue>();
  const changes = createEmitter();

  const work = async (queue: OutboxQueue) => {
    for (let [item] = queue.items; item; [item] = queue.items) {
      let ended: readonly OutboxItem[] = [item];
      try {
        await item.deliver(queue);
      } catch (error) {
        await unlessLeavingPage();
        ended = queue.items;
        await giveBack(queue, ended, error);
      }
      queue.items = queue.items.slice(ended.length);
      for (const each of ended) each.onEnd();
      if (queue.items.length === 0) for (const [key, each] of queues) if (each === queue) queues.delete(key);
      changes.emit();
    }
  };

  return {
    subscribe: changes.on,
    isBusy: (key: string) => queues.has(key),
    /** What has left the composer and isn't in the send queue yet. */
    itemsFrom: (key: string) => queues.get(key)?.items ?? NO_ITEMS,
    send(key: string, place: Pick<OutboxQueue, "directory" | "sessionID">, item: OutboxItem): void {
      const known = queues.get(key);
      if (known) {
        known.items = [...known.items, item];
        changes.emit();
        return;
      }
      const queue: OutboxQueue = { ...place, isStopped: false, items: [item] };
      queues.set(key, queue);
      changes.emit();
      void work(queue);
    },
    /** What is sent under this key from now on joins this queue. */
    open(key: string, queue: OutboxQueue): void {
      queues.set(key, queue);
      changes.emit();
    },
    stop(key: string): void {
      const queue = queues.get(key);
      if (queue) queue.isStopped = true;
    },
    /** Calls `run` once nothing that was sent under this key is in the outbox any more. */
    whenIdle(key: string, run: () => void): void {
      const check = () => {
        if (queues.has(key)) return;
        stop();
        run();
      };
      const stop = changes.on(check);
      check();
    },
  };
}

export const outbox = createOutbox();
