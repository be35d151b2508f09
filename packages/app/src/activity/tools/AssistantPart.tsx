import { FileDiff } from "lucide-react";
import { Fragment, type MouseEvent, useMemo, useState } from "react";
import { joinList } from "../../i18n/format";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Markdown } from "../../markdown/Markdown";
import type { FileItem, PatchItem, ThreadPartItem } from "../../thread/models/displayItems";
import { createRedactionBudget, formatRedactedInput } from "../../thread/models/redactedInput";
import { DocumentFileIcon } from "../../ui/DocumentFileIcon";
import { stripDirectoryPrefix } from "../../util/paths";
import { lastMeaningfulLine } from "../../util/text";
import { ActivityCard } from "../rows/ActivityCard";
import { ExploredCard } from "./RoutineGroup";
import type { PreviewCallback } from "./RoutineRowTitle";
import { TerminalActivityCard } from "./Terminal";
import { ToolPartView, type ToolPartViewProps } from "./ToolPart";
import "./ToolPart.css";

export interface AssistantPartViewProps extends Omit<ToolPartViewProps, "view" | "renderPart"> {
  readonly view: ThreadPartItem;
  readonly streaming?: boolean | undefined;
  readonly onWorkspaceDownload?: ((target: string) => void) | undefined;
  readonly workspaceArtifacts?: readonly string[] | undefined;
}

const MAX_RAW_CHARS = 2000;

/** One item of an agent's message, whatever it is. */
export function AssistantPartView(props: AssistantPartViewProps) {
  const { view, directory, onWorkspacePreview, onWorkspaceContextMenu } = props;
  useLocale();
  const messageID = "part" in view ? view.part.messageID : undefined;
  const preview = useMemo(
    (): PreviewCallback | undefined =>
      onWorkspacePreview && ((request) => onWorkspacePreview({ sourceMessageID: messageID, ...request })),
    [onWorkspacePreview, messageID],
  );
  const previewTarget = useMemo(() => preview && ((rawTarget: string) => preview({ rawTarget })), [preview]);
  switch (view.type) {
    case "text":
      return (
        <div className="assistant-text" data-testid="msg-assistant" data-part-type="text">
          <Markdown
            text={view.part.text}
            streaming={props.streaming}
            streamingKey={view.part.id}
            workspaceDirectory={directory}
            workspaceArtifacts={props.workspaceArtifacts}
            onWorkspacePreview={previewTarget}
            onWorkspaceDownload={props.onWorkspaceDownload}
            onWorkspaceContextMenu={onWorkspaceContextMenu}
          />
        </div>
      );
    case "reasoning":
      return <ReasoningCard text={view.part.text} streaming={props.streaming === true} />;
    case "tool":
      return <ToolPartView {...props} view={view} onWorkspacePreview={preview} renderPart={renderForeignPart} />;
    case "explored":
      return <ExploredCard view={view} directory={directory} />;
    case "terminal-activity":
      return <TerminalActivityCard group={view} active={props.active} />;
    case "step-finish":
      return null;
    case "patch":
      return <PatchChip {...props} item={view} preview={preview} />;
    case "file":
      return <FilePartView {...props} item={view} />;
    default:
      return (
        <ActivityCard label={view.part.type}>
          <pre className="output">
            {formatRedactedInput(view.part, createRedactionBudget()).slice(0, MAX_RAW_CHARS)}
          </pre>
        </ActivityCard>
      );
  }
}

/** Parts of a reply that stands inside a subagent's card: over, and without controls of their own. */
export const renderForeignPart: ToolPartViewProps["renderPart"] = (view, scope) => (
  <AssistantPartView key={view.id} view={view} active={false} streaming={false} embedded processSubagent {...scope} />
);

function ReasoningCard({ text, streaming }: { readonly text: string; readonly streaming: boolean }) {
  if (text.trim() === "") return null;
  return (
    <div className="reasoning-card" data-testid="reasoning-card" data-streaming={streaming || undefined}>
      <b>{translate(streaming ? "reasoning.thinking" : "reasoning.done")}</b>
      <span data-testid="reasoning-preview">{lastMeaningfulLine(text)}</span>
    </div>
  );
}

function contextMenuHandler(open: ((path: string) => void) | undefined, path: string) {
  return (
    open &&
    ((event: MouseEvent) => {
      event.preventDefault();
      open(path);
    })
  );
}

const MAX_CHIP_FILES = 3;

function PatchChip(
  props: AssistantPartViewProps & { readonly item: PatchItem; readonly preview: PreviewCallback | undefined },
) {
  const { item, directory, preview, onWorkspaceContextMenu } = props;
  const files = item.part.files.map((path) => ({ path, shown: stripDirectoryPrefix(directory, path) }));
  const separator = joinList(["", ""]);
  return (
    <span className="patch-chip" data-testid="patch-chip" title={files.map(({ shown }) => shown).join("\n")}>
      <FileDiff className="i i-s" />
      {translate("conversation.tool.changedFiles", { n: files.length })}
      <span>
        {files.slice(0, MAX_CHIP_FILES).map(({ path, shown }, index) => (
          <Fragment key={path}>
            {index > 0 && separator}
            {preview ? (
              <button
                type="button"
                data-testid="workspace-patch-file-link"
                data-workspace-target={path}
                aria-label={translate("conversation.openFile", { path: shown })}
                title={shown}
                onClick={() => preview({ rawTarget: path })}
                onContextMenu={contextMenuHandler(onWorkspaceContextMenu, path)}
              >
                <DocumentFileIcon name={shown} variant="inline" />
                {shown}
              </button>
            ) : (
              shown
            )}
          </Fragment>
        ))}
        {files.length > MAX_CHIP_FILES && ` +${files.length - MAX_CHIP_FILES}`}
      </span>
    </span>
  );
}

/** The pictures that the user has asked for: a row that comes back into view is drawn anew. */
const wantedPictures = new Set<string>();

/** What isn't in the part itself would be fetched as soon as it is drawn, so it waits for a press. */
function PicturePart({ item }: { readonly item: FileItem }) {
  const { url, filename } = item.part;
  const key = `${item.id}\0${url}`;
  const [pressed, setPressed] = useState<string>();
  if (/^(?:data|blob):/i.test(url) || pressed === key || wantedPictures.has(key)) {
    return <img className="assistant-inline-image" src={url} alt={filename || "image"} />;
  }
  const name = filename || translate("message.imagePreviewFallback");
  const show = () => {
    wantedPictures.add(key);
    setPressed(key);
  };
  return (
    <button
      type="button"
      className="file-attachment-chip"
      data-testid="assistant-remote-image"
      title={translate("message.showRemoteImage", { host: URL.parse(url)?.host || url })}
      onClick={show}
    >
      <DocumentFileIcon name={name} mime={item.part.mime} variant="inline" />
      {name}
    </button>
  );
}

function FilePartView(props: AssistantPartViewProps & { readonly item: FileItem }) {
  const { item, onWorkspacePreview, onWorkspaceContextMenu } = props;
  const { mime = "", url, filename, source } = item.part;
  if (mime.startsWith("image/")) return <PicturePart item={item} />;
  const path = source?.type === "file" ? source.path : undefined;
  const name = filename || source?.path || url || translate("conversation.panel.files");
  const content = (
    <>
      <DocumentFileIcon name={name} mime={mime} variant="inline" />
      {name}
    </>
  );
  if (!path || !onWorkspacePreview) {
    return (
      <span className="file-attachment-chip" data-testid="assistant-file-attachment">
        {content}
      </span>
    );
  }
  return (
    <button
      type="button"
      className="file-attachment-chip"
      data-testid="assistant-file-attachment"
      aria-label={translate("conversation.openFile", { path: name })}
      title={name}
      onClick={() => onWorkspacePreview({ rawTarget: path })}
      onContextMenu={contextMenuHandler(onWorkspaceContextMenu, path)}
    >
      {content}
    </button>
  );
}
