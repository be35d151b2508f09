import { dispatchOpenDetail, requestOpenLocalFileLink } from "../state/paneRequests";
import { isDocumentReferenceTarget, isFileLikeReferenceIn, parseFileReference } from "../thread/models/references";
import { fileUrlToPath, resolveFileLinkUrl } from "../util/fileLinks";
import { decodeRelativeLink, joinWorkspacePath, resolveDocumentLink, resolveRelativeLink } from "../util/paths";
import { findAnchor } from "./dom/anchors";
import { isViewableImage } from "./dom/images";
import { showWaitingImages } from "./html/remoteImages";

/** Where clicks on a section's content lead. The page itself never navigates. */

export interface ShownImage {
  readonly src: string;
  readonly name: string;
}

export interface SectionActions {
  /** Identifies the text. */
  readonly textKey: string;
  readonly directory: string | undefined;
  /** Set for the text of a file. Its relative links mean files beside it, and are handed on as absolute paths. */
  readonly documentPath: string | undefined;
  readonly onWorkspacePreview: ((target: string) => void) | undefined;
  readonly onWorkspaceContextMenu: ((path: string) => void) | undefined;
  readonly onOpenURL: ((url: string) => void) | undefined;
  readonly onShowImage: (image: ShownImage) => void;
}

const WORKSPACE_REFERENCE = '[data-testid="workspace-path-link"], [data-testid="workspace-artifact-card"]';
const WEB_ADDRESS = /^https?:\/\//i;

export function routeSectionClick(event: Event, actions: SectionActions): void {
  if (!(event.target instanceof Element)) return;
  if (showWaitingImages(event.target, actions.textKey)) {
    event.preventDefault();
    return;
  }
  const image = event.target.closest<HTMLImageElement>("img[data-prose-image]");
  if (image) {
    if (!isViewableImage(image)) return;
    event.preventDefault();
    actions.onShowImage({ src: image.src, name: image.alt });
    return;
  }
  const localFile = event.target.closest('[data-testid="local-file-link"]')?.getAttribute("data-local-file-url");
  if (localFile) {
    event.preventDefault();
    requestOpenLocalFileLink(localFile);
    return;
  }
  const reference = event.target.closest(WORKSPACE_REFERENCE);
  const path = actions.documentPath === undefined ? undefined : reference?.getAttribute("data-workspace-path");
  const written = reference?.getAttribute("href") ?? reference?.getAttribute("data-workspace-target");
  const target = path ? encodeName(path) + lineOf(written) : written;
  if (target && actions.onWorkspacePreview) {
    event.preventDefault();
    actions.onWorkspacePreview(target);
    return;
  }
  // Not `a[href]` alone: the areas of an image map and the links of a drawing would navigate too.
  const link = event.target.closest(":any-link");
  if (!link) return;
  event.preventDefault();
  const href = link.getAttribute("href") ?? link.getAttribute("xlink:href") ?? "";
  if (href.startsWith("#")) findAnchor(link, href)?.scrollIntoView({ block: "start" });
  else openHref(href, actions);
}

/** The path will be read as a reference again: there these signs would have a meaning. */
function encodeName(path: string): string {
  return path.replace(/[%?#]/g, encodeURIComponent);
}

/** The line that a link names, as the end of a reference; of several ("a.ts#L3-L7") the first one. */
function lineOf(link: string | null | undefined): string {
  const line = link ? parseFileReference(link.replace(/(#L\d+)-L?\d+$/i, "$1"))?.line : undefined;
  return line ? `:${line}` : "";
}

function openHref(href: string, actions: SectionActions): void {
  const { directory, documentPath, onWorkspacePreview, onOpenURL } = actions;
  const link = href.replace(/[?#].*$/s, "");
  if (directory !== undefined && documentPath !== undefined && decodeRelativeLink(link) !== undefined) {
    const path = resolveDocumentLink(directory, documentPath, link);
    const place = lineOf(href) || (/#.+$/s.exec(href)?.[0] ?? "");
    if (path) onWorkspacePreview?.(joinWorkspacePath(directory, encodeName(path)) + place);
    return;
  }
  const fileUrl = fileUrlToPath(href) === undefined ? resolveFileLinkUrl(href, directory) : href;
  // "Makefile" and "src/" don't look like files in a text. As the address of a link they can't be anything else.
  const path = directory === undefined ? undefined : resolveRelativeLink("", link);
  if (fileUrl !== undefined) requestOpenLocalFileLink(fileUrl);
  else if (onWorkspacePreview && isFileLikeReferenceIn(directory, href)) onWorkspacePreview(href);
  else if (directory !== undefined && path)
    onWorkspacePreview?.(joinWorkspacePath(directory, encodeName(path)) + lineOf(href));
  else if (!WEB_ADDRESS.test(href)) return;
  else if (onOpenURL) onOpenURL(href);
  else dispatchOpenDetail({ kind: "url", url: href });
}

export function routeSectionContextMenu(event: Event, { onWorkspaceContextMenu }: SectionActions): void {
  const reference = event.target instanceof Element ? event.target.closest(WORKSPACE_REFERENCE) : null;
  if (!reference || !onWorkspaceContextMenu) return;
  const path =
    reference.getAttribute("data-workspace-path") ??
    reference.getAttribute("href") ??
    reference.getAttribute("data-workspace-target");
  if (!path || !isDocumentReferenceTarget(path)) return;
  event.preventDefault();
  onWorkspaceContextMenu(path);
}
