import { ArrowLeft, ExternalLink, Search } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { getLocale, inLanguage } from "../../i18n/translate";
import type { EngineTransport } from "../../runtime/wire/transport";
import { Button } from "../../ui/Button";
import { TextField } from "../../ui/Field";
import {
  listMemorySources,
  MEMORY_SOURCE_PAGE_LINES,
  type MemorySource,
  type MemorySourcePage,
  memorySourceErrorText,
  readMemorySourcePage,
} from "./requests";

export interface MemorySourcesProps {
  readonly transport: EngineTransport;
  readonly directory: string;
  readonly onOpenSession?: ((sessionID: string, directory: string) => void) | undefined;
}

interface Selection {
  readonly source: MemorySource;
  readonly offset: number;
}

/** Where and when it was written. A long folder is cut, its date never. */
function SourcePlace({ source }: { readonly source: MemorySource }) {
  const { directory = "", updated } = source;
  return (
    <span className="memory-place muted">
      <span className="cut">{directory}</span>
      {updated !== undefined && <span>· {new Date(updated).toLocaleDateString(getLocale())}</span>}
    </span>
  );
}

/** The summaries of earlier tasks, to search and to read in pages. */
export function MemorySources({ transport, directory, onOpenSession }: MemorySourcesProps) {
  const fieldRef = useRef<HTMLInputElement>(null);
  const [text, setText] = useState("");
  /** A new object for each search, so that the same words can be searched again. */
  const [search, setSearch] = useState({ query: "" });
  const [sources, setSources] = useState<readonly MemorySource[]>();
  const [selection, setSelection] = useState<Selection>();
  const [page, setPage] = useState<MemorySourcePage>();
  const [error, setError] = useState<unknown>();

  useEffect(() => {
    const controller = new AbortController();
    const { signal } = controller;
    setSources(undefined);
    setSelection(undefined);
    setPage(undefined);
    setError(undefined);
    listMemorySources({ transport, directory, signal }, search.query).then(
      (found) => {
        if (!signal.aborted) setSources(found);
      },
      (reason: unknown) => {
        if (!signal.aborted) setError(reason);
      },
    );
    return () => controller.abort();
  }, [transport, directory, search]);

  useEffect(() => {
    if (!selection) return;
    const controller = new AbortController();
    const { signal } = controller;
    setPage(undefined);
    setError(undefined);
    readMemorySourcePage({ transport, directory, signal }, selection.source.filename, selection.offset).then(
      (found) => {
        if (!signal.aborted) setPage(found);
      },
      (reason: unknown) => {
        if (!signal.aborted) setError(reason);
      },
    );
    return () => controller.abort();
  }, [transport, directory, selection]);

  const isLoading = sources === undefined && error === undefined;
  const back = () => {
    setSelection(undefined);
    setPage(undefined);
    setError(undefined);
    fieldRef.current?.focus();
  };
  return (
    <section aria-label={inLanguage("记忆来源", "Memory sources")} aria-busy={isLoading}>
      <form
        className="memory-search"
        onSubmit={(event) => {
          event.preventDefault();
          setSearch({ query: text });
        }}
      >
        <Search className="i i-s" />
        <TextField
          ref={fieldRef}
          type="search"
          label={inLanguage("搜索记忆来源", "Search memory sources")}
          placeholder={inLanguage("搜索过去的决策、经验或项目", "Search earlier decisions, lessons or projects")}
          maxLength={500}
          value={text}
          onChange={(event) => setText(event.currentTarget.value)}
        />
        <Button type="submit" disabled={isLoading}>
          {inLanguage("搜索", "Search")}
        </Button>
      </form>
      {error !== undefined && (
        <p role="alert" className="memory-error">
          {memorySourceErrorText(error)}{" "}
          <Button size="s" onClick={() => setSearch({ ...search })}>
            {inLanguage("重试", "Retry")}
          </Button>
        </p>
      )}
      {selection ? (
        <SourceDetail
          selection={selection}
          page={page}
          isFailed={error !== undefined}
          onBack={back}
          onMove={(offset) => setSelection({ source: selection.source, offset })}
          onOpenSession={onOpenSession}
        />
      ) : (
        <SourceList
          sources={sources}
          query={search.query.trim()}
          isLoading={isLoading}
          onSelect={(source) => setSelection({ source, offset: (source.lineStart ?? 1) - 1 })}
        />
      )}
    </section>
  );
}

function SourceList(props: {
  readonly sources: readonly MemorySource[] | undefined;
  readonly query: string;
  readonly isLoading: boolean;
  readonly onSelect: (source: MemorySource) => void;
}) {
  const { sources, query, isLoading, onSelect } = props;
  if (isLoading) return <p className="muted">{inLanguage("正在读取记忆来源…", "Reading memory sources…")}</p>;
  if (!sources) return null;
  if (sources.length === 0) {
    return (
      <p>
        {query
          ? inLanguage("没有找到相关来源，试试其他关键词。", "No matching source. Try other words.")
          : inLanguage(
              "还没有保留的记忆来源，完成任务后会按记忆设置逐步积累。",
              "No memory sources yet. They gather as tasks are finished, as the memory settings say.",
            )}
      </p>
    );
  }
  return (
    <>
      <p className="muted">
        {query
          ? inLanguage("相关来源（最多 10 条）", "Matching sources (10 at most)")
          : inLanguage(`${sources.length} 份历史来源`, `Earlier sources: ${sources.length}`)}{" "}
        · {inLanguage("只在本地查看", "shown on this computer only")}
      </p>
      <ul className="memory-sources">
        {sources.map((source) => (
          <li key={source.filename}>
            <button type="button" onClick={() => onSelect(source)}>
              <b className="cut">{source.title}</b>
              <SourcePlace source={source} />
              {source.excerpt && <span className="memory-excerpt">{source.excerpt}</span>}
            </button>
          </li>
        ))}
      </ul>
    </>
  );
}

function SourceDetail(props: {
  readonly selection: Selection;
  readonly page: MemorySourcePage | undefined;
  readonly isFailed: boolean;
  readonly onBack: () => void;
  readonly onMove: (offset: number) => void;
  readonly onOpenSession: MemorySourcesProps["onOpenSession"];
}) {
  const { selection, page, isFailed, onBack, onMove, onOpenSession } = props;
  const { source, offset } = selection;
  const { sessionID, directory } = source;
  const isLoading = !page && !isFailed;
  const lines = page?.text ? page.text.split("\n").length : 0;
  const range = page && `${page.lineStart}–${Math.max(page.lineStart, page.lineStart + lines - 1)}`;
  return (
    <article className="memory-source" aria-busy={isLoading}>
      <Button tone="quiet" size="s" onClick={onBack}>
        <ArrowLeft className="i i-s" />
        {inLanguage("记忆来源", "Memory sources")}
      </Button>
      <h3>{source.title}</h3>
      <SourcePlace source={source} />
      {onOpenSession && sessionID && directory && (
        <Button size="s" onClick={() => onOpenSession(sessionID, directory)}>
          {inLanguage("打开来源对话", "Open its conversation")} <ExternalLink className="i i-s" />
        </Button>
      )}
      {isLoading && <p className="muted">{inLanguage("正在读取来源…", "Reading the source…")}</p>}
      {page && page.text === null && (
        <p>{inLanguage("这份来源已更新或移除，请重新搜索。", "This source was updated or removed. Search again.")}</p>
      )}
      {page && page.text !== null && (
        <>
          <p className="muted">
            {inLanguage(
              `第 ${range} 行 · 历史经验，请结合当前项目核对`,
              `Lines ${range} · From earlier work: check it against the present project`,
            )}
          </p>
          {page.text === "" ? <p>{inLanguage("已到末尾", "End of the source")}</p> : <pre>{page.text}</pre>}
        </>
      )}
      <div className="memory-pages">
        <Button
          size="s"
          disabled={isLoading || offset === 0}
          onClick={() => onMove(Math.max(0, offset - MEMORY_SOURCE_PAGE_LINES))}
        >
          {inLanguage("上一页", "Previous page")}
        </Button>
        <Button
          size="s"
          disabled={lines < MEMORY_SOURCE_PAGE_LINES}
          onClick={() => onMove(offset + MEMORY_SOURCE_PAGE_LINES)}
        >
          {inLanguage("下一页", "Next page")}
        </Button>
      </div>
    </article>
  );
}
