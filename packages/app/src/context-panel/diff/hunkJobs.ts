import type { DiffHunk } from "@ostrel/protocol/engine";

/** What the page and its worker for large diffs say to each other. */
export interface DiffHunkJob {
  readonly id: number;
  readonly file: string;
  readonly before: string;
  readonly after: string;
}

export type DiffHunkReply =
  | { readonly id: number; readonly ok: true; readonly hunks: readonly DiffHunk[] }
  | { readonly id: number; readonly ok: false; readonly error: string };
