import { isPlainRecord } from "@ostrel/protocol/records";
import { Check as CheckIcon } from "lucide-react";
import { useEffect, useMemo, useSyncExternalStore } from "react";
import type { KnowledgePickerProps } from "../../composer/composerProps";
import {
  knowledgeSelectionKey,
  knowledgeSelectionStore,
  useKnowledgeSelection,
} from "../../composer/knowledge/selections";
import { translatePhrase } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime } from "../../runtime/provider/hooks";
import { useWorkspaceKnowledgeBinding } from "../../state/knowledgeLink";
import { Button } from "../../ui/Button";
import { Check } from "../../ui/Choice";
import { Dialog } from "../../ui/Dialog";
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
  const state = useSyncExternalStore(picker.subscribe, picker.getSnapshot);
  const link = useWorkspaceKnowledgeBinding(directory);
  const selection = useKnowledgeSelection(directory, sessionID);

  useEffect(() => {
    const stops = [
      onPageEvent("ostrel:workspace-knowledge-picker", (detail) => {
        const request = isPlainRecord(detail) && readPickerRequest(detail, directory, sessionID);
        if (!request) return;
        Object.assign(detail, { accepted: true }); // the shell asks until a picker is there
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
  const group = { role: saveTurn ? "group" : "radiogroup", "aria-label": "知识项目" };
  const radio = (isChosen: boolean) => (saveTurn ? {} : { role: "radio", "aria-checked": isChosen });
  const maintainReason = !chosen
    ? "先选择一个知识项目。"
    : isWritable
      ? "任务收尾时更新已验证的项目结论，个人记忆和聊天不会整体共享。"
      : "当前账号对这个项目只有读取权限，可以关联用于查询；获得编辑权限后才能开启维护。";

  return (
    <Dialog
      aria-labelledby={undefined}
      aria-label={saveTurn ? "保存到项目知识" : "关联项目知识"}
      title={saveTurn ? "保存到哪个项目？" : "这个工作区的项目知识"}
      description={
        saveTurn ? "点选项目，直接在当前对话中整理。输入框里的草稿会保留。" : "关联一次，后续对话按需查阅项目知识。"
      }
      closeLabel="关闭项目关联"
      className="knowledge-picker"
      data-testid="knowledge-picker"
      returnFocusRef={returnFocusRef}
      onClose={picker.close}
      actions={
        <>
          {!saveTurn && link && (
            <Button disabled={busy} onClick={picker.unlink}>
              取消关联
            </Button>
          )}
          {!list && !busy && <Button onClick={picker.reload}>重新加载</Button>}
          {!saveTurn && (
            <Button tone="primary" disabled={busy || !chosen} onClick={() => picker.save()}>
              保存关联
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
                <span className="muted">{writable ? "可读写" : "只读"}</span>
                <CheckIcon className="i" data-chosen={isChosen} />
              </button>
            );
          })}
        </div>
      )}
      {list?.projects.length === 0 && <p className="muted">当前账号没有可访问的知识项目。</p>}
      {saveTurn && list && list.projects.length > 0 && !list.projects.some(canWriteKnowledgeProject) && (
        <p className="muted">当前项目均为只读，暂时不能发布知识。可以先关联项目用于查询。</p>
      )}
      {!saveTurn && (
        <div className="knowledge-maintain">
          <Check
            label="任务完成后维护已验证的项目知识"
            checked={maintain && isWritable}
            disabled={busy || !isWritable}
            onChange={picker.setMaintain}
          />
          <div>
            <span>任务完成后维护已验证的项目知识</span>
            <p className="muted">{maintainReason}</p>
          </div>
        </div>
      )}
      {!saveTurn && selection && (
        <p className="knowledge-earlier">
          本对话有此前选择的参考资料。
          <Button
            size="s"
            tone="quiet"
            onClick={() => knowledgeSelectionStore.clear(directory, knowledgeSelectionKey(sessionID))}
          >
            清除选择
          </Button>
        </p>
      )}
      {busy && (
        <p role="status" className="muted knowledge-busy">
          <Spinner />
          正在核对知识项目…
        </p>
      )}
      {error && <Notice tone="error" title={translatePhrase(error)} />}
    </Dialog>
  );
}
