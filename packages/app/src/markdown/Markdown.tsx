import { memo, useId, useMemo, useRef } from "react";
import { useLatest } from "../ui/hooks";
import { SelectionPreservingBoundary } from "./dom/SelectionPreservingBoundary";
import type { MarkdownProps } from "./markdownProps";
import { PlainMarkdownView } from "./PlainMarkdownView";
import { ProgressiveMarkdown } from "./ProgressiveMarkdown";
import { type PlainClassifierState, updatePlainMarkdownClassifier } from "./sections/plainText";

/**
 * Shows a Markdown text, also while it grows. Finished sections stay as they are, the open end is patched in place,
 * and the reader's selection survives both.
 */
export const Markdown = memo(function Markdown(props: MarkdownProps) {
  const identity = useSelectionIdentity(props);
  return <MarkdownBody key={props.inert ? `${identity}\0inert` : identity} {...props} identity={identity} />;
});

/** Identifies the text on show, however much it grows. Another identity mounts the body anew. */
function useSelectionIdentity(props: MarkdownProps): string {
  const { text, streaming = false, streamingKey, workspaceDirectory = "", workspaceFilePath } = props;
  const previous = useRef({ text, streaming, generation: 0 });
  const last = previous.current;
  if (streamingKey !== undefined) {
    return ["stream", streamingKey, workspaceDirectory, workspaceFilePath ?? ""].join("\0");
  }
  if (workspaceFilePath !== undefined) return ["file", workspaceDirectory, workspaceFilePath].join("\0");
  const continues = text === last.text || (last.streaming && text.startsWith(last.text));
  const isNew = (streaming && !last.streaming) || !continues;
  const generation = isNew ? last.generation + 1 : last.generation;
  previous.current = { text, streaming, generation };
  return `implicit\0${generation}`;
}

function MarkdownBody({ identity, ...props }: MarkdownProps & { readonly identity: string }) {
  const { text, streaming = false, inert = false, className } = props;
  const callbacks = useStableCallbacks(props);
  const ownKey = useId();
  const textKey = props.streamingKey ?? ownKey;
  const hasStreamed = useRef(false);
  if (streaming) hasStreamed.current = true;
  const preserveStructure = hasStreamed.current;
  const classifier = useRef<PlainClassifierState>(undefined);
  const { plain, state } = updatePlainMarkdownClassifier(classifier.current, text, streaming);
  classifier.current = state;
  return (
    <SelectionPreservingBoundary identity={identity}>
      {plain ? (
        <PlainMarkdownView {...{ text, streaming, className, preserveStructure }} />
      ) : (
        <ProgressiveMarkdown {...props} {...callbacks} {...{ textKey, streaming, inert, preserveStructure }} />
      )}
    </SelectionPreservingBoundary>
  );
}

type MarkdownCallbacks = Pick<
  MarkdownProps,
  "onWorkspacePreview" | "onWorkspaceDownload" | "onWorkspaceContextMenu" | "onOpenURL"
>;

/** The same functions as long as none is added or removed, so that a new one doesn't draw any section again. */
function useStableCallbacks(props: MarkdownProps): MarkdownCallbacks {
  const latest = useLatest<MarkdownCallbacks>(props);
  const hasPreview = props.onWorkspacePreview !== undefined;
  const hasDownload = props.onWorkspaceDownload !== undefined;
  const hasContextMenu = props.onWorkspaceContextMenu !== undefined;
  const hasOpenURL = props.onOpenURL !== undefined;
  return useMemo(
    () => ({
      onWorkspacePreview: hasPreview ? (target) => latest.current.onWorkspacePreview?.(target) : undefined,
      onWorkspaceDownload: hasDownload ? (target) => latest.current.onWorkspaceDownload?.(target) : undefined,
      onWorkspaceContextMenu: hasContextMenu ? (path) => latest.current.onWorkspaceContextMenu?.(path) : undefined,
      onOpenURL: hasOpenURL ? (url) => latest.current.onOpenURL?.(url) : undefined,
    }),
    [latest, hasPreview, hasDownload, hasContextMenu, hasOpenURL],
  );
}
