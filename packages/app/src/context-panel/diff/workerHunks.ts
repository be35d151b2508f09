import type { DiffHunk } from "@ostrel/protocol/engine";
import { computeDiffHunks } from "../../thread/models/diffs";
import type { DiffHunkJob, DiffHunkReply } from "./hunkJobs";
import HunksWorker from "./hunks.worker?worker&inline";

const INLINE_DIFF_MAX_CHARS = 32_768;
const WORKER_DIFF_MAX_CHARS = 2_097_152;

/** Where two texts are compared: small ones at once, large ones in the background, huge ones not at all. */
export type DiffSizeKind = "inline" | "worker" | "too-large";

export function classifyDiffSize(before: unknown, after: unknown): { readonly kind: DiffSizeKind } {
  const lengthOf = (text: unknown) => (typeof text === "string" ? text.length : 0);
  const length = lengthOf(before) + lengthOf(after);
  if (length <= INLINE_DIFF_MAX_CHARS) return { kind: "inline" };
  return { kind: length <= WORKER_DIFF_MAX_CHARS ? "worker" : "too-large" };
}

/** A newline at the end doesn't begin another line. */
export function countTextLines(text: string): number;
export function countTextLines(text: string | undefined): number | undefined;
export function countTextLines(text: string | undefined): number | undefined {
  if (text === undefined) return undefined;
  if (text === "") return 0;
  let lines = text.endsWith("\n") ? 0 : 1;
  for (let at = text.indexOf("\n"); at >= 0; at = text.indexOf("\n", at + 1)) lines += 1;
  return lines;
}

/** What is needed of a `Worker`. */
export interface DiffHunkWorker {
  onmessage: ((event: MessageEvent<DiffHunkReply>) => void) | null;
  onerror: ((event: ErrorEvent) => void) | null;
  postMessage(job: DiffHunkJob): void;
  terminate(): void;
}

type WorkerFactory = () => DiffHunkWorker | null;

function createDiffHunkWorker(): DiffHunkWorker | null {
  if (typeof Worker === "undefined") return null;
  try {
    return new HunksWorker({ name: "review-diff-hunks" });
  } catch {
    // A page may not be allowed to start workers; then its own thread compares.
    return null;
  }
}

interface Job {
  readonly resolve: (hunks: readonly DiffHunk[]) => void;
  readonly reject: (error: Error) => void;
}

const jobs = new Map<number, Job>();
let running: { readonly worker: DiffHunkWorker; readonly factory: WorkerFactory } | undefined;
let lastJobID = 0;

function tearDown(): void {
  running?.worker.terminate();
  running = undefined;
  const failed = [...jobs.values()];
  jobs.clear();
  for (const { reject } of failed) reject(new Error("diff hunk worker failed"));
}

function settle(reply: DiffHunkReply): void {
  const job = jobs.get(reply?.id);
  if (!job) return;
  jobs.delete(reply.id);
  if (reply.ok) job.resolve(reply.hunks);
  else job.reject(new Error(reply.error));
}

function workerOf(factory: WorkerFactory): DiffHunkWorker | undefined {
  if (running && running.factory !== factory) tearDown();
  if (running) return running.worker;
  const worker = factory();
  if (!worker) return undefined;
  worker.onmessage = ({ data }) => settle(data);
  worker.onerror = tearDown;
  running = { worker, factory };
  return worker;
}

/** The hunks between two large texts, from a worker that all views share. */
export async function computeHunksInWorker(
  file: string,
  before: string,
  after: string,
  { workerFactory = createDiffHunkWorker }: { readonly workerFactory?: WorkerFactory } = {},
): Promise<readonly DiffHunk[]> {
  const worker = workerOf(workerFactory);
  lastJobID += 1;
  const id = lastJobID;
  if (!worker) return computeDiffHunks(file, before, after);
  return new Promise((resolve, reject) => {
    jobs.set(id, { resolve, reject });
    try {
      worker.postMessage({ id, file, before, after });
    } catch {
      jobs.delete(id);
      resolve(computeDiffHunks(file, before, after));
    }
  });
}
