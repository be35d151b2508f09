import { isPlainRecord } from "@ostrel/protocol/records";
import { Check as CheckIcon } from "lucide-react";
import { useEffect, useMemo } from "react";
import type { KnowledgePickerProps } from "../../composer/composerProps";
import {
  knowledgeSelectionKey,
  knowledgeSelectionStore,
  useKnowledgeSelection,
} from "../../composer/knowledge/selections";
import { inLanguage, translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime } from "../../runtime/provider/hooks";
import { useWorkspaceKnowledgeBinding } from "../../state/knowledgeLink";
import { Button } from "../../ui/Button";
import { Check } from "../../ui/Choice";
import { Dialog } from "../../ui/Dialog";
import { useStoreValue } from "../../ui/hooks";
import { Notice } from "../../ui/Notice";
import { Spinner } from "../../ui/StateMark";
import { getDesktopBridge } from "../../util/bridge";
import { onPageEvent } from "../../util/pageEvents";
import { createKnowledgePicker, readPickerRequest } from "./picker";
import { canWriteKnowledgeProject } from "./projects";
import "./WorkspaceKnowledgePicker.css";

/** Belongs to a composer and shows itself when somebody asks for it. */
export function WorkspaceKnowledgePicker({ directory, sessionID, returnFocusRef }: KnowledgePickerProps) {
  useLocale();
  const runtime = useRuntime();
  const picker = useMemo(
    () => createKnowledgePicker({ runtime, directory, sessionID }),
    [runtime, directory, sessionID],
  );
  const state = useStoreValue(picker);
  const link = useWorkspaceKnowledgeBinding(directory);
  const selection = useKnowledgeSelection(directory, sessionID);

  useEffect(() => {
    const stops = [
      onPageEvent("ostrel:workspace-knowledge-picker", (detail) => {
        const request = isPlainRecord(detail) && readPickerRequest(detail, directory, sessionID);
        if (!request) return;
        Object.assign(detail, { accepted: true }); // tells the shell to stop asking: it repeats the request until a picker is there
        picker.open(request);
      }),
      getDesktopBridge()?.onKnowledgeChanged?.((change) => {
        if (change?.kind === "configuration") picker.configurationChanged();
      }),
    ];
    return () => {
      for (const stop of stops) stop?.();
      picker.dispose();
    };
  }, [picker, directory, sessionID]);

  if (!state.open) return null;
  const { busy, error, saveTurn, list, projectId, maintain } = state;
  const chosen = list?.projects.find(({ id }) => id === projectId);
  const isWritable = chosen !== undefined && canWriteKnowledgeProject(chosen);
  const group = { role: saveTurn ? "group" : "radiogroup", "aria-label": inLanguage("知识项目", "Knowledge projects") };
  const radio = (isChosen: boolean) => (saveTurn ? {} : { role: "radio", "aria-checked": isChosen });
  const maintainLabel = inLanguage(
    "任务完成后维护已验证的项目知识",
    "Maintain verified project knowledge after each task",
  );
  const maintainReason = !chosen
    ? inLanguage("先选择一个知识项目。", "Choose a knowledge project first.")
    : isWritable
      ? inLanguage(
          "任务收尾时更新已验证的项目结论，个人记忆和聊天不会整体共享。",
          "Verified project findings are updated when a task ends. Personal memory and chats are never shared as a whole.",
        )
      : inLanguage(
          "当前账号对这个项目只有读取权限，可以关联用于查询；获得编辑权限后才能开启维护。",
          "This account can only read the project. You can link it for queries; maintaining it needs edit permission.",
        );

  return (
    <Dialog
      aria-labelledby={undefined}
      aria-label={
        saveTurn
          ? inLanguage("保存到项目知识", "Save to project knowledge")
          : inLanguage("关联项目知识", "Link project knowledge")
      }
      title={
        saveTurn
          ? inLanguage("保存到哪个项目？", "Save to which project?")
          : inLanguage("这个工作区的项目知识", "Project knowledge of this workspace")
      }
      description={
        saveTurn
          ? inLanguage(
              "点选项目，直接在当前对话中整理。输入框里的草稿会保留。",
              "Pick a project; the results are sorted out in this conversation. The draft in the input stays.",
            )
          : inLanguage(
              "关联一次，后续对话按需查阅项目知识。",
              "Link it once; later conversations look things up in it as needed.",
            )
      }
      closeLabel={inLanguage("关闭项目关联", "Close project link")}
      className="knowledge-picker"
      data-testid="knowledge-picker"
      returnFocusRef={returnFocusRef}
      onClose={picker.close}
      actions={
        <>
          {!saveTurn && link && (
            <Button disabled={busy} onClick={picker.unlink}>
              {inLanguage("取消关联", "Remove link")}
            </Button>
          )}
          {!list && !busy && <Button onClick={picker.reload}>{inLanguage("重新加载", "Reload")}</Button>}
          {!saveTurn && (
            <Button tone="primary" disabled={busy || !chosen} onClick={() => picker.save()}>
              {inLanguage("保存关联", "Save link")}
            </Button>
          )}
        </>
      }
    >
      {list && list.projects.length > 0 && (
        <div {...group} className="knowledge-projects">
          {list.projects.map((project) => {
            const writable = canWriteKnowledgeProject(project);
            const isChosen = !saveTurn && project.id === projectId;
            return (
              <button
                key={project.id}
                type="button"
                className="knowledge-project"
                {...radio(isChosen)}
                disabled={busy || (saveTurn !== undefined && !writable)}
                onClick={() => picker.choose(project)}
              >
                <span className="cut grow">{project.name}</span>
                <span className="muted">
                  {writable ? inLanguage("可读写", "Read and write") : inLanguage("只读", "Read only")}
                </span>
                <CheckIcon className="i" data-chosen={isChosen} />
              </button>
            );
          })}
        </div>
      )}
      {list?.projects.length === 0 && (
        <p className="muted">
          {inLanguage("当前账号没有可访问的知识项目。", "This account has no accessible knowledge project.")}
        </p>
      )}
      {saveTurn && list && list.projects.length > 0 && !list.projects.some(canWriteKnowledgeProject) && (
        <p className="muted">
          {inLanguage(
            "当前项目均为只读，暂时不能发布知识。可以先关联项目用于查询。",
            "All projects are read-only, so knowledge can't be published right now. You can link a project for queries.",
          )}
        </p>
      )}
      {!saveTurn && (
        <div className="knowledge-maintain">
          <Check
            label={maintainLabel}
            checked={maintain && isWritable}
            disabled={busy || !isWritable}
            onChange={picker.setMaintain}
          />
          <div>
            <span>{maintainLabel}</span>
            <p className="muted">{maintainReason}</p>
          </div>
        </div>
      )}
      {!saveTurn && selection && (
        <p className="knowledge-earlier">
          {inLanguage(
            "本对话有此前选择的参考资料。",
            "This conversation has reference material that was chosen earlier.",
          )}
          <Button
            size="s"
            tone="quiet"
            onClick={() => knowledgeSelectionStore.clear(directory, knowledgeSelectionKey(sessionID))}
          >
            {inLanguage("清除选择", "Clear selection")}
          </Button>
        </p>
      )}
      {busy && (
        <p role="status" className="muted knowledge-busy">
          <Spinner />
          {inLanguage("正在核对知识项目…", "Checking knowledge projects…")}
        </p>
      )}
      {error && <Notice tone="error" title={translatePhrase(error)} />}
    </Dialog>
  );
}
