import { translate } from "../../i18n/translate";
import { type DocumentFileKind, fileIconMarkup, resolveDocumentFileKind } from "../../util/fileKinds";
import { referenceBaseName, workspaceArtifactCardKind } from "./labels";
import "../../ui/DocumentFileIcon.css";

/** The elements that take the place of file mentions. */

const CODE_KINDS: ReadonlySet<DocumentFileKind> = new Set([
  "typescript",
  "react-typescript",
  "react-javascript",
  "javascript",
  "css",
  "sass",
  "json",
  "python",
  "go",
  "rust",
  "java",
  "c",
  "cpp",
  "csharp",
  "swift",
  "kotlin",
  "php",
  "ruby",
  "sql",
  "vue",
  "svelte",
  "html",
  "yaml",
  "shell",
]);
const OTHER_ICON_KINDS: ReadonlySet<DocumentFileKind> = new Set([
  "pdf",
  "word",
  "spreadsheet",
  "csv",
  "presentation",
  "markdown",
  "image",
  "text",
  "file",
]);

function createInlineFileIcon(kind: DocumentFileKind): HTMLElement {
  const icon = document.createElement("span");
  icon.className = `document-file-icon document-file-icon-${kind} document-file-icon-inline workspace-path-link-icon`;
  icon.dataset["fileKind"] = kind;
  icon.dataset["fileVariant"] = "inline";
  icon.setAttribute("aria-hidden", "true");
  // This markup is fixed: no file's name is part of it.
  icon.innerHTML = fileIconMarkup(kind, "inline");
  return icon;
}

function createName(className: string, text: string): HTMLElement {
  const name = document.createElement("span");
  name.className = className;
  name.textContent = text;
  return name;
}

/** Icon and name inside a link, and the class that goes with the file's kind. */
export function fillPathLink(link: Element, target: string, label: string): void {
  const kind = resolveDocumentFileKind(referenceBaseName(target));
  const isCode = CODE_KINDS.has(kind);
  const hasIcon = isCode || OTHER_ICON_KINDS.has(kind);
  link.classList.add(isCode ? "workspace-code-link" : hasIcon ? "workspace-artifact-link" : "workspace-path-reference");
  const name = createName("workspace-path-link-name", label);
  link.replaceChildren(...(hasIcon ? [createInlineFileIcon(kind), name] : [name]));
}

export function markInteractive(element: HTMLElement, path: string, label: string): void {
  element.dataset["fileReference"] = "true";
  element.dataset["inlineMentionInteractive"] = "";
  element.dataset["promptLinkHref"] = path;
  element.dataset["workspacePath"] = path;
  element.dataset["promptLinkLabel"] = label;
}

/** The name that "Open …" says; it is written anew when the language changes. */
export function setOpenLabel(element: HTMLElement, path: string): void {
  element.dataset["openLabelPath"] = path;
  element.setAttribute("aria-label", translate("conversation.openFile", { path }));
}

export interface PathLinkInput {
  /** As mentioned, or relative to the workspace. */
  readonly target: string;
  readonly absolutePath: string;
  readonly label: string;
}

export function createWorkspacePathLink({ target, absolutePath, label }: PathLinkInput): HTMLElement {
  const link = document.createElement("span");
  link.className = "workspace-path-link";
  link.setAttribute("role", "button");
  link.tabIndex = 0;
  link.title = absolutePath;
  link.dataset["testid"] = "workspace-path-link";
  link.dataset["workspaceTarget"] = target;
  markInteractive(link, absolutePath, label);
  setOpenLabel(link, absolutePath);
  fillPathLink(link, target, label);
  link.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" && event.key !== " ") return;
    event.preventDefault();
    link.click();
  });
  return link;
}

/** A file outside the workspace: the host asks before it opens it. */
export function createLocalFileLink(localPath: string, url: string, label: string): HTMLElement {
  const link = createWorkspacePathLink({ target: localPath, absolutePath: localPath, label });
  link.dataset["testid"] = "local-file-link";
  link.dataset["localFileUrl"] = url;
  delete link.dataset["workspaceTarget"];
  return link;
}

export interface ArtifactCardInput {
  readonly relativePath: string;
  readonly absolutePath: string;
  readonly label: string;
}

export function createWorkspaceArtifactCard({ relativePath, absolutePath, label }: ArtifactCardInput): HTMLElement {
  const baseName = referenceBaseName(relativePath);
  const kind = workspaceArtifactCardKind(baseName);
  if (!kind) return createWorkspacePathLink({ target: relativePath, absolutePath, label: baseName });
  const card = document.createElement("button");
  card.type = "button";
  card.className = "workspace-artifact-card";
  card.title = relativePath;
  card.dataset["testid"] = "workspace-artifact-card";
  card.dataset["fileKind"] = kind;
  card.dataset["workspaceTarget"] = relativePath;
  markInteractive(card, absolutePath, label);
  setOpenLabel(card, label);
  const icon = createInlineFileIcon(kind);
  icon.classList.add("workspace-artifact-card-icon");
  card.append(icon, createName("workspace-artifact-card-name", label));
  return card;
}

/** Looks like a file, but the verifier hasn't confirmed it: not interactive. */
export function createReferenceCandidate(rawTarget: string, text: string): HTMLElement {
  const candidate = document.createElement("span");
  candidate.dataset["workspaceReferenceCandidate"] = rawTarget;
  candidate.textContent = text;
  return candidate;
}
