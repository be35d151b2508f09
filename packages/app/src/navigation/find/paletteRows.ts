import type { MessageKey } from "../../i18n/catalogue";
import { fuzzyFilter } from "../../util/fuzzy";
import { compareText } from "../../util/text";

const PALETTE_MAX_ROWS = 18;
/** Of each kind, read and unread, while nothing is typed. */
const PALETTE_IDLE_SESSIONS = 4;

export interface PaletteSession {
  readonly id: string;
  readonly directory: string;
  readonly title: string;
  /** Name of the project. */
  readonly workspace: string;
  readonly updatedAt: number;
  readonly unread: boolean;
}

export interface PaletteAction {
  readonly id: "overview" | "new" | "workspace" | "right" | "stop";
  readonly label: string;
  readonly run: () => void;
}

export type PaletteRow =
  | { readonly section: "unread" | "sessions"; readonly session: PaletteSession }
  | { readonly section: "actions"; readonly action: PaletteAction };

export const PALETTE_SECTIONS: Readonly<Record<PaletteRow["section"], MessageKey>> = {
  unread: "palette.unreadChats",
  sessions: "palette.chats",
  actions: "palette.actions",
};

export function paletteRows(
  query: string,
  sessions: readonly PaletteSession[],
  actions: readonly PaletteAction[],
): PaletteRow[] {
  const latest = [...sessions].sort((a, b) => b.updatedAt - a.updatedAt || compareText(b.id, a.id));
  const found =
    query.trim() === ""
      ? [true, false].flatMap((unread) =>
          latest.filter((session) => session.unread === unread).slice(0, PALETTE_IDLE_SESSIONS),
        )
      : fuzzyFilter(query, latest, ({ title, workspace }) => [title, workspace]);
  return [
    ...found.map((session) => ({ section: session.unread ? ("unread" as const) : ("sessions" as const), session })),
    ...fuzzyFilter(query, actions, ({ label }) => [label]).map((action) => ({ section: "actions" as const, action })),
  ].slice(0, PALETTE_MAX_ROWS);
}
