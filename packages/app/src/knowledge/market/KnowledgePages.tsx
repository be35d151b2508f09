import { useEffect, useRef, useState } from "react";
import { inLanguage, translate } from "../../i18n/translate";
import { Markdown } from "../../markdown/Markdown";
import { Button } from "../../ui/Button";
import { Select } from "../../ui/Choice";
import { Disclosure } from "../../ui/Disclosure";
import { SearchField, TextField } from "../../ui/Field";
import type { KnowledgePage } from "../link/pages";
import { buildKnowledgeQueryPrompt } from "../link/prompts";
import type { KnowledgeSearch, KnowledgeSectionProps } from "./knowledgeBrowser";

const METHODS = ["hybrid", "keyword", "vector"] as const;

/** Brings an answer into view when it arrives: it may stand below what the panel shows. */
function useArrival<E extends HTMLElement>(answer: unknown) {
  const place = useRef<E>(null);
  useEffect(() => {
    if (answer !== undefined) place.current?.scrollIntoView({ block: "nearest" });
  }, [answer]);
  return place;
}

/** The pages of the chosen project: all of them or those found, and the one that is open. */
export function KnowledgePages({ browser, state, onAsk }: KnowledgeSectionProps) {
  const { list, browseProjectId: projectId, pages, page } = state;
  const listRef = useArrival<HTMLDivElement>(pages);
  const [search, setSearch] = useState<KnowledgeSearch>({ query: "", method: "hybrid", revision: "" });
  const project = list?.projects.find(({ id }) => id === projectId);
  if (!list || !project) return null;
  const { query, method, revision } = search;
  const isBusy = state.running !== undefined;
  const hasQuery = query.trim() !== "";
  return (
    <section>
      <p className="muted">
        {inLanguage("当前来源：", "Current source: ")}
        {project.name} · {list.endpoint} · {projectId}
      </p>
      <form
        className="market-toolbar"
        onSubmit={(event) => {
          event.preventDefault();
          browser.search(search);
        }}
      >
        <SearchField
          type="search"
          label={translate("ws.knowledge.search")}
          placeholder={translate("ws.knowledge.searchPlaceholder")}
          value={query}
          readOnly={isBusy} // a disabled field would lose the focus at each search
          onChange={(event) => setSearch({ ...search, query: event.currentTarget.value })}
        />
        <Button type="submit" disabled={isBusy || !hasQuery}>
          {translate("ws.knowledge.find")}
        </Button>
        <Button disabled={isBusy} onClick={browser.listPages}>
          {translate("ws.knowledge.viewDocs")}
        </Button>
      </form>
      <Disclosure summary={translate("ws.knowledge.options")}>
        <div className="market-toolbar">
          <Select
            label={translate("ws.knowledge.method")}
            value={method}
            disabled={isBusy}
            options={METHODS.map((value) => ({ value, label: translate(`ws.knowledge.${value}`) }))}
            onChange={(next) => setSearch({ ...search, method: next })}
          />
          <TextField
            label={translate("ws.knowledge.revision")}
            placeholder={translate("ws.knowledge.revision")}
            value={revision}
            disabled={isBusy}
            onChange={(event) => setSearch({ ...search, revision: event.currentTarget.value })}
          />
        </div>
      </Disclosure>
      <div ref={listRef}>
        {pages?.length === 0 && <p className="muted">{translate("ws.knowledge.noDocs")}</p>}
        {pages && pages.length > 0 && (
          <ul className="market-pages">
            {pages.map((each, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a search may find one page in several places
              <li key={`${index} ${each.path}`} className="market-row">
                <div className="grow">
                  <button type="button" disabled={isBusy} onClick={() => browser.openPage(each, revision)}>
                    {each.title}
                  </button>{" "}
                  <span className="muted">{each.path}</span>
                  {each.excerpt && <p>{each.excerpt}</p>}
                </div>
              </li>
            ))}
          </ul>
        )}
      </div>
      {page && <OpenPage page={page} />}
      <Button
        disabled={isBusy || !onAsk || (!hasQuery && !page)}
        onClick={() => onAsk?.(buildKnowledgeQueryPrompt(query, page, { endpoint: list.endpoint, projectId }))}
      >
        {translate("ws.knowledge.append")}
      </Button>
    </section>
  );
}

function OpenPage({ page }: { readonly page: KnowledgePage }) {
  const { title, path, status, content = "" } = page;
  const revision = page.revision ?? inLanguage("未返回版本，引用前须核验", "none returned; verify before you quote it");
  const ref = useArrival<HTMLElement>(page);
  return (
    <article ref={ref} className="market-page" aria-label={title}>
      <header>
        <b>{title}</b>
        <p className="muted">
          {path} · {inLanguage("revision：", "Revision: ")}
          {revision}
          {status && inLanguage(` · 状态：${status}`, ` · State: ${status}`)}
        </p>
      </header>
      <Markdown text={content} />
    </article>
  );
}
