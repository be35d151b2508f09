import type { KnowledgeProject } from "@ostrel/protocol/knowledge";
import { useState } from "react";
import { inLanguage, translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { Select } from "../../ui/Choice";
import { Disclosure } from "../../ui/Disclosure";
import { TextField } from "../../ui/Field";
import { KnowledgePublicationStatus } from "../link/KnowledgePublicationStatus";
import { canWriteKnowledgeProject, knowledgeProjectKindLabel } from "../link/projects";
import { buildKnowledgePublishPrompt } from "../link/prompts";
import { hasAccount, type KnowledgeSectionProps } from "./knowledgeBrowser";

const ABSOLUTE_PATH = /^(?:\/|[A-Za-z]:[\\/]|\\\\)/;

const optionsOf = (none: string, projects: readonly KnowledgeProject[]) => [
  { value: "", label: none },
  ...projects.map(({ id, name }) => ({ value: id, label: name })),
];

function roleText(project: KnowledgeProject): string {
  if (project.role === "unverified") return inLanguage("权限待核验", "Permission unverified");
  return canWriteKnowledgeProject(project) ? inLanguage("可读写", "Read and write") : inLanguage("只读", "Read only");
}

function packageText({ catalog }: KnowledgeProject): string {
  const { version, status, maintainer, entryPath } = catalog?.package ?? {};
  return [version, status, maintainer, entryPath && inLanguage(`入口 ${entryPath}`, `Entry ${entryPath}`)]
    .filter(Boolean)
    .join(" · ");
}

/** The projects that the account may read. */
export function KnowledgeCatalogue({ browser, state }: KnowledgeSectionProps) {
  const { list, browseProjectId } = state;
  const isBusy = state.running !== undefined;
  return (
    <section>
      <div className="market-actions">
        <h3 className="grow">{inLanguage("账号可访问项目", "Projects of this account")}</h3>
        <Button size="s" disabled={isBusy || !hasAccount(state)} onClick={browser.loadProjects}>
          {translate(list ? "ws.knowledge.refreshProjects" : "ws.knowledge.loadProjects")}
        </Button>
      </div>
      <p className="muted">
        {inLanguage(
          "按需浏览与引用资料。参考来源和成果项目分别选择，浏览无需修改工作区默认。",
          "Browse and quote material as needed. Where you read and where results go are chosen separately; browsing leaves the workspace default alone.",
        )}
      </p>
      {list?.cached && (
        <p>
          {inLanguage(
            "上次浏览的项目，仅用于定位资料与本地发布记录；访问和发布权限尚未实时核验。",
            "Projects from the last visit, only to find material and local publication records. Permissions to read and publish have not been verified.",
          )}
        </p>
      )}
      {list && (
        <>
          <div className="market-projects">
            {list.projects.map((project) => (
              <button
                key={project.id}
                type="button"
                aria-pressed={project.id === browseProjectId}
                disabled={isBusy}
                onClick={() => browser.browse(project.id)}
              >
                <b>{project.name}</b>
                <span className="muted">
                  {knowledgeProjectKindLabel(project)} · {roleText(project)}
                </span>
                <span>{project.catalog?.description || project.description}</span>
                <span className="muted">{packageText(project)}</span>
              </button>
            ))}
          </div>
          <Select
            label={translate("ws.knowledge.project")}
            value={browseProjectId}
            disabled={isBusy}
            options={optionsOf(translate("ws.knowledge.select"), list.projects)}
            onChange={browser.browse}
          />
          {list.projects.length === 0 && <p className="muted">{translate("ws.knowledge.empty")}</p>}
        </>
      )}
    </section>
  );
}

/** Where results go, and how their last publication stands. */
export function KnowledgePublishing(props: KnowledgeSectionProps & { readonly directory: string }) {
  const { browser, state, onAsk, directory } = props;
  const { list, publishProjectId } = state;
  const [path, setPath] = useState("");
  if (!list) return null;
  const isBusy = state.running !== undefined;
  // A remembered list knows no permissions, but its publications can still be looked up.
  const targets = list.cached ? list.projects : list.projects.filter(canWriteKnowledgeProject);
  const target = targets.find(({ id }) => id === publishProjectId);
  return (
    <section>
      <h3>{inLanguage("成果保存到", "Save results to")}</h3>
      <Select
        label={inLanguage("面板成果保存到", "Save results of this panel to")}
        value={target?.id ?? ""}
        disabled={isBusy}
        options={optionsOf(inLanguage("请选择成果项目", "Choose a project for results"), targets)}
        onChange={browser.publishTo}
      />
      <p className="muted">
        {inLanguage(
          "成果目标独立于当前浏览来源。项目成果不会自动写入公共方法库。",
          "Where results go doesn't depend on what you browse. Project results are never written to the public methods by themselves.",
        )}
      </p>
      {target && canWriteKnowledgeProject(target) && (
        <Disclosure summary={translate("ws.knowledge.publish")}>
          <p className="muted">{translate("ws.knowledge.publishHint", { name: target.name })}</p>
          <TextField
            showLabel
            label={translate("ws.knowledge.path")}
            placeholder={translate("ws.knowledge.pathPlaceholder")}
            value={path}
            onChange={(event) => setPath(event.currentTarget.value)}
          />
          <Button
            disabled={isBusy || !onAsk || !ABSOLUTE_PATH.test(path.trim())}
            onClick={() => onAsk?.(buildKnowledgePublishPrompt(path, list.endpoint, target.id))}
          >
            {translate("ws.knowledge.publishDraft")}
          </Button>
        </Disclosure>
      )}
      {target && (
        <KnowledgePublicationStatus
          directory={directory}
          projectId={target.id}
          endpoint={list.endpoint}
          actorID={list.actor.id}
          accountVersion={list.accountVersion}
        />
      )}
    </section>
  );
}
