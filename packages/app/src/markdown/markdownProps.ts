import type { WorkspaceImageLoader } from "./dom/images";

/** Every Markdown text of the pages is shown by one view; this is what it takes. */
export interface MarkdownProps {
  readonly text: string;
  /** The text still grows. */
  readonly streaming?: boolean | undefined;
  /** Identity of the growing source (id of the message part, path of the file): keeps the reader's selection. */
  readonly streamingKey?: string | undefined;
  readonly className?: string | undefined;
  /** No links, classes or controls: for texts that must not act. */
  readonly inert?: boolean | undefined;
  /** A file that the user has opened: its pictures on the web show at once. In any other text they wait for a click. */
  readonly fetchesFromWeb?: boolean | undefined;
  /** Where file mentions and images are looked up. Without it none is. */
  readonly workspaceDirectory?: string | undefined;
  /** Absolute path of the Markdown file that is shown; relative images stand beside it. */
  readonly workspaceFilePath?: string | undefined;
  readonly workspaceImageCacheKey?: string | undefined;
  readonly workspaceImageLoader?: WorkspaceImageLoader | undefined;
  /** Files that came with the message. */
  readonly workspaceArtifacts?: readonly string[] | undefined;
  /** A file mention was clicked: its address, path or text as written. */
  readonly onWorkspacePreview?: ((target: string) => void) | undefined;
  readonly onWorkspaceDownload?: ((target: string) => void) | undefined;
  readonly onWorkspaceContextMenu?: ((path: string) => void) | undefined;
  /** A web address was clicked; by default it opens in the panel. */
  readonly onOpenURL?: ((url: string) => void) | undefined;
}
