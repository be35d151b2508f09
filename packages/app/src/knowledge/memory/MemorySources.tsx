import { ArrowLeft, ExternalLink, Search } from "lucide-react";
import { useEffect, useRef, useState } from "react";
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

function placeOf({ directory = "", updated }: MemorySource): string {
  return updated === undefined ? directory : `${directory} · ${new Date(updated).toLocaleDateString()}`;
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
  const [error, setError] = useState<string>();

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
        if (!signal.aborted) setError(memorySourceErrorText(reason));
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
        if (!signal.aborted) setError(memorySourceErrorText(reason));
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
    <section aria-label="记忆来源" aria-busy={isLoading}>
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
          label="搜索记忆来源"
          placeholder="搜索过去的决策、经验或项目"
          maxLength={500}
          value={text}
          onChange={(event) => setText(event.currentTarget.value)}
        />
        <Button type="submit" disabled={isLoading}>
          搜索
        </Button>
      </form>
      {error && (
        <p role="alert" className="memory-error">
          {error}{" "}
          <Button size="s" onClick={() => setSearch({ ...search })}>
            重试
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
  if (isLoading) return <p className="muted">正在读取记忆来源…</p>;
  if (!sources) return null;
  if (sources.length === 0) {
    return (
      <p>{query ? "没有找到相关来源，试试其他关键词。" : "还没有保留的记忆来源，完成任务后会按记忆设置逐步积累。"}</p>
    );
  }
  return (
    <>
      <p className="muted">{query ? "相关来源（最多 10 条）" : `${sources.length} 份历史来源`} · 只在本地查看</p>
      <ul className="memory-sources">
        {sources.map((source) => (
          <li key={source.filename}>
            <button type="button" onClick={() => onSelect(source)}>
              <b className="cut">{source.title}</b>
              <span className="muted cut">{placeOf(source)}</span>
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
  return (
    <article className="memory-source" aria-busy={isLoading}>
      <Button tone="quiet" size="s" onClick={onBack}>
        <ArrowLeft className="i i-s" />
        记忆来源
      </Button>
      <h3>{source.title}</h3>
      <p className="muted">{placeOf(source)}</p>
      {onOpenSession && sessionID && directory && (
        <Button size="s" onClick={() => onOpenSession(sessionID, directory)}>
          打开来源对话 <ExternalLink className="i i-s" />
        </Button>
      )}
      {isLoading && <p className="muted">正在读取来源…</p>}
      {page && page.text === null && <p>这份来源已更新或移除，请重新搜索。</p>}
      {page && page.text !== null && (
        <>
          <p className="muted">
            第 {page.lineStart}–{Math.max(page.lineStart, page.lineStart + lines - 1)} 行 · 历史经验，请结合当前项目核对
          </p>
          {page.text === "" ? <p>已到末尾</p> : <pre>{page.text}</pre>}
        </>
      )}
      <div className="memory-pages">
        <Button
          size="s"
          disabled={isLoading || offset === 0}
          onClick={() => onMove(Math.max(0, offset - MEMORY_SOURCE_PAGE_LINES))}
        >
          上一页
        </Button>
        <Button
          size="s"
          disabled={lines < MEMORY_SOURCE_PAGE_LINES}
          onClick={() => onMove(offset + MEMORY_SOURCE_PAGE_LINES)}
        >
          下一页
        </Button>
      </div>
    </article>
  );
}
