import type { LocalPathInput, OpenTarget } from "@ostrel/protocol/bridge";
import { ChevronDown, FolderTree } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { translate, translatePhrase } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { DocumentFileIcon } from "../../ui/DocumentFileIcon";
import { useSameWhileEqual } from "../../ui/useKeyed";
import { getDesktopBridge } from "../../util/bridge";
import { resolveDocumentFileKind } from "../../util/fileKinds";
import { isRichPreviewFile } from "../preview/loader";
import type { PanelController, PanelState } from "./panelController";
import { activeFileTab, type FileTab, isFileBrowserVisible, type PanelTabs, updateFileTab } from "./tabs";
import "./panel.css";

/** The list of files can stand beside the shown one, unless that is a document, a picture or outside the workspace. */
function canShowFileBrowser(tabs: PanelTabs): boolean {
  if (tabs.activeTab === "diff") return true;
  const selection = activeFileTab(tabs)?.selection;
  const path = selection?.request.relativePath;
  if (!selection || !path || selection.scope === "external") return false;
  return !isRichPreviewFile(path, selection.mime) && resolveDocumentFileKind(path, selection.mime) !== "image";
}

export interface FileActionsProps {
  readonly panel: PanelController;
  readonly state: PanelState;
  readonly active: boolean;
  readonly ownerEpoch: number;
}

export function FileActions({ panel, state, active, ownerEpoch }: FileActionsProps) {
  const { tabs } = state;
  const isVisible = isFileBrowserVisible(tabs);
  const label = translate(isVisible ? "preview.hideFiles" : "preview.showFiles");
  const toggle = () =>
    panel.update((now) =>
      activeFileTab(now)?.selection
        ? updateFileTab(now, now.activeTab, { fileBrowserVisible: !isVisible })
        : { ...now, fileBrowserVisible: !isVisible },
    );
  const file = activeFileTab(tabs);
  return (
    <>
      {file?.selection && active && (
        <OpenWith
          // For another file the control starts anew, without what is known of this one.
          key={[state.directory, state.sessionID, ownerEpoch, file.id].join("\0")}
          file={file}
          sessionID={file.selection.sessionID ?? state.sessionID}
        />
      )}
      {canShowFileBrowser(tabs) && (
        <Button tone="quiet" icon pressed={isVisible} aria-label={label} tip={label} onClick={toggle}>
          <FolderTree className="i" aria-hidden="true" />
        </Button>
      )}
    </>
  );
}

/** Opens the shown file with its application, or with another one. Shown when the host knows the application. */
function OpenWith({ file, sessionID }: { readonly file: FileTab; readonly sessionID: string }) {
  const { getFileOpenTarget, openLocalFile, showFileOpenMenu } = getDesktopBridge() ?? {};
  const [target, setTarget] = useState<OpenTarget>();
  const isMounted = useRef(true);
  const { request, attachmentSource } = file.selection ?? {};
  const path = request?.absolutePath ?? "";
  const messageID = attachmentSource?.messageID;
  const partID = attachmentSource?.partID;
  const input = useSameWhileEqual<LocalPathInput>({
    path,
    ...(sessionID && { sessionID }),
    ...(messageID && partID && { attachmentSource: { messageID, partID } }),
  });

  useEffect(() => {
    isMounted.current = true;
    setTarget(undefined);
    let isWanted = true;
    getFileOpenTarget?.(input).then(
      (answer) => {
        const isUsable = typeof answer?.label === "string" && typeof answer.iconDataURL === "string";
        if (isWanted && isUsable) setTarget(answer);
      },
      // Without an answer the control stays away.
      () => {},
    );
    return () => {
      isWanted = false;
      isMounted.current = false;
    };
  }, [getFileOpenTarget, input]);

  if (!target || !openLocalFile || !showFileOpenMenu) return null;
  const name = file.titleKey ? translate(file.titleKey) : file.title;
  /** The control goes when the host couldn't do what it offered. */
  const attempt = async (act: () => Promise<boolean>) => {
    const isDone = await act().catch(() => false);
    if (!isDone && isMounted.current) setTarget(undefined);
  };
  const label = target.label
    ? translate("conversation.panel.openWith", { name, app: translatePhrase(target.label) })
    : translate("vt.openIn");
  return (
    <span className="open-with">
      <Button
        tone="quiet"
        aria-label={label}
        tip={label}
        onClick={() => void attempt(async () => !("error" in (await openLocalFile(input))))}
      >
        {target.iconDataURL ? (
          <img src={target.iconDataURL} alt="" width={16} height={16} />
        ) : (
          <DocumentFileIcon name={file.title} variant="tree" />
        )}
        {translate("vt.openWorkspace")}
      </Button>
      <Button
        tone="quiet"
        icon
        aria-label={translate("conversation.panel.chooseApp", { name })}
        onClick={() => void attempt(() => showFileOpenMenu(input))}
      >
        <ChevronDown className="i i-s" aria-hidden="true" />
      </Button>
    </span>
  );
}
