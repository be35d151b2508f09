import type { SessionInfo } from "@ostrel/protocol/engine";
import { type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import type { CatalogRow, SessionCatalogLoader, SessionFilter } from "../../session/lists/catalogue";
import { createSessionSearchIndex } from "../../session/lists/search";
import type { WorkspaceMode } from "../../state/activeSession";
import { Button } from "../../ui/Button";
import { Select } from "../../ui/Choice";
import { Dialog } from "../../ui/Dialog";
import { SearchField } from "../../ui/Field";
import { useLocalCalendarDay, useStoreValue } from "../../ui/hooks";
import { isComposingKey } from "../../ui/layers";
import { RowOrigin } from "./RowOrigin";
import { SessionFilterFields } from "./SessionFilterDialog";
import "../../ui/List.css";
import "./find.css";

const PAGE_SIZE = 40;

export interface SessionSearchDialogProps {
  readonly catalog: SessionCatalogLoader;
  readonly titleOf: (session: SessionInfo) => string;
  /** All of the user's projects. */
  readonly directories: readonly string[];
  readonly currentDirectory: string;
  readonly mode: WorkspaceMode;
  readonly filters: SessionFilter;
  readonly onFiltersChange: (filters: SessionFilter) => void;
  readonly onSelect: (directory: string, sessionID: string, mode: WorkspaceMode) => void;
  readonly onClose: () => void;
}

/** The rows that are shown and the active one; both start anew with another question. */
function useResultWindow(question: string) {
  const start = { question, limit: PAGE_SIZE, active: 0 };
  const [state, setState] = useState(start);
  const current = state.question === question ? state : start;
  if (current !== state) setState(start);
  return {
    ...current,
    activate: (active: number) => {
      const limit = Math.max(current.limit, Math.ceil((active + 1) / PAGE_SIZE) * PAGE_SIZE);
      setState({ question, limit, active });
    },
    showMore: () => setState({ ...current, limit: current.limit + PAGE_SIZE }),
  };
}

/** Finds a conversation in all projects by its title or its project. */
export function SessionSearchDialog(props: SessionSearchDialogProps) {
  const { catalog, titleOf, directories, currentDirectory, filters, onFiltersChange, onSelect, onClose } = props;
  const locale = useLocale();
  const id = useId();
  const field = useRef<HTMLInputElement>(null);
  const [text, setText] = useState("");
  const [scope, setScope] = useState("all");
  const [mode, setMode] = useState(props.mode);
  const [isFilterOpen, setFilterOpen] = useState(false);
  const day = useLocalCalendarDay(filters.date !== "all");
  const snapshot = useStoreValue(catalog);
  const { limit, active: wanted, activate, showMore } = useResultWindow(JSON.stringify([text, scope, filters]));

  useEffect(() => {
    const release = catalog.activate();
    catalog.setDirectories(directories);
    void catalog.ensureLoaded();
    return release;
  }, [catalog, directories]);

  // Each catalogue has an index of its own.
  const index = useMemo(() => createSessionSearchIndex(titleOf), [catalog, titleOf]);
  const isInScope = (directory: string) => scope === "all" || directory === currentDirectory;
  index.update(snapshot.sources.filter(({ directory }) => isInScope(directory)));
  const { rows, total } = index.query(text, filters, limit, day || undefined);
  const active = Math.min(wanted, Math.max(0, total - 1));
  const errors = snapshot.errors.filter(isInScope);

  useEffect(() => {
    document.getElementById(`${id}-${active}`)?.scrollIntoView({ block: "nearest" });
  }, [id, active]);

  const choose = ({ directory, session }: CatalogRow) => {
    // The dialog closes and gives the focus back first, so that the conversation can take it.
    flushSync(onClose);
    onSelect(directory, session.id, mode);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const { key, altKey, ctrlKey, metaKey } = event;
    if (event.defaultPrevented || isComposingKey(event.nativeEvent) || altKey || ctrlKey || metaKey) return;
    const row = rows[active];
    if (key === "ArrowDown" || key === "ArrowUp") {
      activate(Math.max(0, Math.min(total - 1, active + (key === "ArrowDown" ? 1 : -1))));
    } else if (key === "Enter" && row) {
      // The key that has opened the dialog is still held: it chooses nothing.
      if (!event.repeat) choose(row);
    } else return;
    event.preventDefault();
  };

  const dateOf = ({ session, activity }: CatalogRow) =>
    new Date(filters.sort === "created" ? session.time.created : activity).toLocaleDateString(locale);
  const { loading, loaded } = snapshot;
  return (
    <Dialog
      title={translate("session.search")}
      closeLabel={translate("session.closeSearch")}
      className="session-search"
      data-testid="session-search"
      initialFocusRef={field}
      onClose={onClose}
    >
      <SearchField
        ref={field}
        role="combobox"
        aria-expanded="true"
        aria-controls={id}
        aria-activedescendant={rows.length > 0 ? `${id}-${active}` : undefined}
        label={translate("session.searchPrompt")}
        placeholder={translate("session.searchPrompt")}
        data-testid="session-search-input"
        value={text}
        onChange={(event) => setText(event.currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      <div className="search-options">
        <Select
          label={translate("session.searchScope")}
          value={scope}
          options={[
            { value: "all", label: translate("session.allProjects") },
            { value: "current", label: translate("session.currentProject") },
          ]}
          onChange={setScope}
        />
        <Select
          label={translate("session.openMode")}
          value={mode}
          options={[
            { value: "code", label: "Code" },
            { value: "doc", label: "Doc" },
          ]}
          onChange={(value) => setMode(value === "doc" ? "doc" : "code")}
        />
        <Button pressed={isFilterOpen} aria-expanded={isFilterOpen} onClick={() => setFilterOpen(!isFilterOpen)}>
          {translate("session.filter")}
        </Button>
        <span className="grow muted" role="status" data-testid="session-search-status">
          {loading
            ? translate("session.searchLoading", { loaded, total: snapshot.directories.length })
            : translate("session.searchFound", { n: total })}
        </span>
      </div>
      {isFilterOpen && <SessionFilterFields filters={filters} onChange={onFiltersChange} />}
      {errors.length > 0 && (
        <p className="search-errors" role="alert">
          <span className="grow">
            {total > 0 && translate("session.searchPartial")}
            {translate("session.searchErrors", { n: errors.length })}
          </span>
          <Button size="s" onClick={() => void catalog.ensureLoaded(errors, true)}>
            {translate("session.retry")}
          </Button>
        </p>
      )}
      <div className="search-results">
        <div id={id} role="listbox" aria-label={translate("session.searchResults")}>
          {rows.map((row, position) => {
            const { directory, projectName, session } = row;
            return (
              <button
                key={`${directory}\n${session.id}`}
                id={`${id}-${position}`}
                type="button"
                role="option"
                tabIndex={-1}
                className="item"
                data-testid="session-search-result"
                aria-selected={position === active}
                onPointerMove={() => position !== active && activate(position)}
                onClick={() => choose(row)}
              >
                <span className="grow cut" dir="auto">
                  {titleOf(session)}
                </span>
                <RowOrigin project={projectName} directory={directory} time={dateOf(row)} />
              </button>
            );
          })}
        </div>
        {!loading && total === 0 && (
          <p className="muted" role="status">
            {translate(errors.length > 0 ? "session.searchLoadedEmpty" : "session.noMatches")}
          </p>
        )}
        {total > limit && (
          <Button tone="quiet" data-testid="session-search-more" onClick={showMore}>
            {translate("session.searchMore", { n: total - limit })}
          </Button>
        )}
      </div>
    </Dialog>
  );
}
