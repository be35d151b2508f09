import {
  Blocks,
  Bot,
  Brain,
  CornerDownLeft,
  FolderPlus,
  LayoutTemplate,
  type LucideIcon,
  MessageSquare,
  MessageSquareDot,
  PanelRight,
  Plug,
  Radar,
  Sparkles,
  Square,
  SquarePen,
  X,
} from "lucide-react";
import { Fragment, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { DialogFrame } from "../../ui/Dialog";
import { SearchField } from "../../ui/Field";
import { useListBox } from "../../ui/List";
import { isComposingKey } from "../../ui/layers";
import { useKeyed } from "../../ui/useKeyed";
import { fuzzyFilter } from "../../util/fuzzy";
import { recentTimeLabel } from "../row/relativeTime";
import { PALETTE_SECTIONS, type PaletteAction, type PaletteRow, type PaletteSession, paletteRows } from "./paletteRows";
import { RowOrigin } from "./RowOrigin";
import "./find.css";

export interface PaletteProps {
  readonly sessions: readonly PaletteSession[];
  /** A turn runs in the conversation on show. */
  readonly busy: boolean;
  readonly onClose: () => void;
  readonly onNewSession?: (() => void) | undefined;
  readonly onAddWorkspace: () => void;
  readonly onToggleRight?: (() => void) | undefined;
  readonly onStop: () => void;
  readonly onOpenOverview?: (() => void) | undefined;
  readonly onOpenMarket?: ((tab: "skills" | "mcp" | "agents") => void) | undefined;
  readonly onOpenMemory?: ((returnFocus: HTMLElement | null) => void) | undefined;
  readonly onOpenTemplates?: (() => void) | undefined;
  readonly onSearchAllSessions?: (() => void) | undefined;
  readonly onSelectSession: (directory: string, sessionID: string) => void;
}

interface Feature {
  readonly id: string;
  readonly label: MessageKey;
  readonly alsoFound?: MessageKey;
  readonly Icon: LucideIcon;
  readonly run?: () => void;
}

/** The places of the application. Nothing is offered while all of them are still missing. */
function featuresOf({ onOpenMarket, onOpenMemory, onOpenTemplates }: PaletteProps, opener: HTMLElement | null) {
  const market: readonly Feature[] = onOpenMarket
    ? [
        {
          id: "skills",
          label: "market.skills",
          alsoFound: "palette.openSkills",
          Icon: Sparkles,
          run: () => onOpenMarket("skills"),
        },
        {
          id: "mcp",
          label: "rail.connectors",
          alsoFound: "palette.openMcp",
          Icon: Plug,
          run: () => onOpenMarket("mcp"),
        },
        {
          id: "agents",
          label: "market.agents",
          alsoFound: "palette.openAgents",
          Icon: Bot,
          run: () => onOpenMarket("agents"),
        },
      ]
    : [];
  const features: readonly Feature[] = [
    ...market,
    ...(onOpenMemory
      ? [{ id: "memory", label: "palette.openMemory" as const, Icon: Brain, run: () => onOpenMemory(opener) }]
      : []),
    ...(onOpenTemplates
      ? [{ id: "templates", label: "palette.templates" as const, Icon: LayoutTemplate, run: onOpenTemplates }]
      : []),
  ];
  return features.length > 0 ? [...features, { id: "plugins", label: "rail.plugins" as const, Icon: Blocks }] : [];
}

function actionsOf(props: PaletteProps): PaletteAction[] {
  const { onOpenOverview, onNewSession, onAddWorkspace, onToggleRight, onStop, busy } = props;
  const actions: (PaletteAction | undefined)[] = [
    onOpenOverview && { id: "overview", label: translate("overview.open"), run: onOpenOverview },
    onNewSession && { id: "new", label: translate("palette.newSession"), run: onNewSession },
    { id: "workspace", label: translate("palette.addWorkspace"), run: onAddWorkspace },
    onToggleRight && { id: "right", label: translate("palette.toggleRight"), run: onToggleRight },
  ];
  const offered = actions.filter((action) => action !== undefined);
  return busy ? offered.toSpliced(1, 0, { id: "stop", label: translate("palette.stop"), run: onStop }) : offered;
}

const ACTION_ICONS: Readonly<Record<PaletteAction["id"], LucideIcon>> = {
  overview: Radar,
  new: SquarePen,
  workspace: FolderPlus,
  right: PanelRight,
  stop: Square,
};

function RowContent({ row }: { readonly row: PaletteRow }) {
  if (row.section === "actions") {
    const Icon = ACTION_ICONS[row.action.id];
    return (
      <>
        <Icon className="i" />
        <span className="grow cut">{row.action.label}</span>
      </>
    );
  }
  const { title, id, workspace, updatedAt, unread } = row.session;
  const Icon = unread ? MessageSquareDot : MessageSquare;
  return (
    <>
      <Icon className="i" />
      <span className="grow cut" dir="auto">
        {title || id}
      </span>
      <RowOrigin project={workspace} time={recentTimeLabel(updatedAt, Date.now())} />
    </>
  );
}

const keyOf = (row: PaletteRow) =>
  row.section === "actions" ? `a:${row.action.id}` : `s:${row.session.directory}:${row.session.id}`;

/** One field for conversations, quick actions and the places of the application. Mount it while it is open. */
export function Palette(props: PaletteProps) {
  const { sessions, onClose, onSelectSession, onSearchAllSessions } = props;
  const locale = useLocale();
  const field = useRef<HTMLInputElement>(null);
  const [opener] = useState(() => (document.activeElement instanceof HTMLElement ? document.activeElement : null));
  const [query, setQuery] = useState("");
  const actions = actionsOf(props);
  const offered = actions.map(({ id }) => id).join();
  const rows = useKeyed([query, sessions, offered, locale], () => paletteRows(query, sessions, actions));
  const features = fuzzyFilter(query, featuresOf(props, opener), ({ id, label, alsoFound }) => [
    translate(label),
    id,
    ...(alsoFound ? [translate(alsoFound)] : []),
  ]);

  /** Closes the dialog first, so that the action finds the focus where it was before. */
  const closeAnd = (run: () => void) => {
    flushSync(onClose);
    run();
  };
  const runRow = (row: PaletteRow | undefined) => {
    if (!row) return;
    if (row.section !== "actions") return closeAnd(() => onSelectSession(row.session.directory, row.session.id));
    const { id } = row.action;
    closeAnd(() => actions.find((action) => action.id === id)?.run());
  };
  const list = useListBox({ count: rows.length, resetKey: query, onChoose: (index) => runRow(rows[index]) });

  return (
    <DialogFrame
      aria-label={translate("palette.title")}
      className="palette"
      data-testid="palette"
      initialFocusRef={field}
      onClose={onClose}
    >
      <header>
        <SearchField
          ref={field}
          {...list.focusProps}
          role="combobox"
          aria-expanded="true"
          label={translate("palette.title")}
          placeholder={translate("palette.placeholder")}
          data-testid="palette-input"
          value={query}
          onChange={(event) => setQuery(event.currentTarget.value)}
          onKeyDown={(event) => {
            list.focusProps.onKeyDown(event);
            const first = rows.length === 0 ? features.find(({ run }) => run)?.run : undefined;
            if (event.key !== "Enter" || isComposingKey(event.nativeEvent)) return;
            if (event.repeat || event.defaultPrevented || !first) return;
            event.preventDefault();
            closeAnd(first);
          }}
        />
        <Button tone="quiet" icon aria-label={translate("palette.close")} onClick={onClose}>
          <X className="i" />
        </Button>
      </header>
      <div className="palette-body">
        {features.length > 0 && (
          <section aria-label={translate("palette.features")} className="palette-features">
            {features.map(({ id, label, Icon, run }) => (
              <Button
                key={id}
                size="s"
                data-testid={`palette-feature-${id}`}
                disabledReason={run ? undefined : translate("rail.pluginsWhy")}
                onClick={() => run && closeAnd(run)}
              >
                <Icon className="i i-s" />
                {translate(label)}
              </Button>
            ))}
            {features.some(({ run }) => !run) && <small className="muted">{translate("rail.pluginsWhy")}</small>}
          </section>
        )}
        <div {...list.listProps} role="listbox" aria-label={translate("palette.title")}>
          {rows.map((row, index) => (
            <Fragment key={keyOf(row)}>
              {row.section !== rows[index - 1]?.section && (
                <h3 role="presentation">{translate(PALETTE_SECTIONS[row.section])}</h3>
              )}
              <button
                {...list.optionProps(index)}
                type="button"
                tabIndex={-1}
                className="item"
                data-testid="palette-row"
                data-id={keyOf(row)}
              >
                <RowContent row={row} />
                {index === list.active && <CornerDownLeft className="i i-s" />}
              </button>
            </Fragment>
          ))}
        </div>
        {rows.length === 0 && features.length === 0 && (
          <p className="muted" role="status">
            {translate("palette.empty")}
          </p>
        )}
      </div>
      {onSearchAllSessions && (
        <footer>
          <Button tone="quiet" data-testid="palette-search-all" onClick={() => closeAnd(onSearchAllSessions)}>
            {translate("palette.allSessions")}
          </Button>
        </footer>
      )}
    </DialogFrame>
  );
}
