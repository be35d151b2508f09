import {
  isFileLikeReferenceIn,
  matchReferenceToPaths,
  parseAbsoluteFileReference,
  parseFileReference,
  resolveFileReferenceInWorkspace,
} from "../../thread/models/references";
import { fileUrlToPath, resolveFileLinkUrl } from "../../util/fileLinks";
import { joinWorkspacePath, workspaceRelativePath } from "../../util/paths";
import { findNamesAlone, UNREFERENCED } from "./candidates";
import { addPending, knownArtifacts, type PendingReference, type WorkspaceDecorationState } from "./decorationState";
import {
  createLocalFileLink,
  createReferenceCandidate,
  createWorkspaceArtifactCard,
  createWorkspacePathLink,
  fillPathLink,
  markInteractive,
  setOpenLabel,
} from "./elements";
import {
  artifactCardKey,
  artifactNameKey,
  isWorkspaceDownloadLabel,
  labelPrefixedStart,
  type ResolvedArtifact,
  referenceBaseName,
  resolvedArtifact,
  workspaceArtifactCardKind,
  workspaceArtifactReferenceLabel,
  workspaceDownloadMentionRange,
  workspaceLocalOpenLabel,
} from "./labels";
import { findMentions, namedFile } from "./mentions";

/** Turns the file mentions of a finished section into links and cards. */

export interface DecorationInput {
  readonly root: Element;
  readonly directory: string;
  /** The text of a file: where its ".." leads isn't known here. */
  readonly isDocument: boolean;
  /** Files that came with the message. */
  readonly artifacts: readonly string[];
  /** Mentions that were confirmed, with their absolute paths. */
  readonly verified: ReadonlyMap<string, string>;
  /** With a verifier only what it has confirmed becomes clickable. */
  readonly hasVerifier: boolean;
  readonly state: WorkspaceDecorationState;
}

const STARTS_ABSOLUTE = /^(?:[A-Za-z]:[/\\]|\/|\\\\)/;
/** A pass runs again with each answer of the verifier, and would wrap its own candidates once more each time. */
const DECORATED = "[data-file-reference], span[data-workspace-reference-candidate]";
const NO_TEXT_REFERENCES = `a, button, ${DECORATED}, script, style, textarea, ${UNREFERENCED}`;

export function decorateWorkspaceReferences(input: DecorationInput): void {
  const { root } = input;
  const pass = createPass(input);
  pass.rememberCards();
  for (const link of root.querySelectorAll<HTMLAnchorElement>("a[href]")) {
    // A name in its place would hide the picture.
    if (!link.closest(UNREFERENCED) && !link.querySelector("img")) decorateLink(pass, link);
  }
  for (const name of findNamesAlone(root)) decorateNameAlone(pass, name);
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (node instanceof Text && node.data.trim() !== "") texts.push(node);
  }
  for (const text of texts) {
    if (text.isConnected && !text.parentElement?.closest(NO_TEXT_REFERENCES)) decorateText(pass, text);
  }
}

type DecorationPass = ReturnType<typeof createPass>;

function createPass({ root, directory, isDocument, artifacts, verified, hasVerifier, state }: DecorationInput) {
  const known = knownArtifacts(state, artifacts);

  function artifactOf(mention: string): ResolvedArtifact | null {
    const path = verified.get(mention);
    if (hasVerifier && path === undefined) return null;
    // A card leads to the whole document.
    if (parseFileReference(mention, directory)?.line !== undefined) return null;
    return resolvedArtifact(mention, directory, known, hasVerifier ? path : undefined);
  }

  function pathOf(mention: string): string | undefined {
    const path = verified.get(mention);
    if (path !== undefined || hasVerifier) return path;
    const relativePath = matchReferenceToPaths(directory, known, mention);
    if (relativePath !== undefined) return joinWorkspacePath(directory, relativePath);
    const isAbsolute = parseAbsoluteFileReference(mention) !== undefined || STARTS_ABSOLUTE.test(mention);
    return isAbsolute && isFileLikeReferenceIn(directory, mention) ? inWorkspace(mention) : undefined;
  }

  function inWorkspace(mention: string): string | undefined {
    return resolveFileReferenceInWorkspace(directory, mention)?.absolutePath;
  }

  /** Bare names of documents may have to be pointed to another file later: see `reresolvePendingArtifactNames`. */
  function register<T extends HTMLElement>(control: T, rawTarget: string, label: string): T {
    if (/[/\\]/.test(rawTarget) || !workspaceArtifactCardKind(referenceBaseName(rawTarget))) return control;
    if (state.pendingControls.has(control)) return control;
    const absolutePath = control.dataset["workspacePath"] ?? pathOf(rawTarget) ?? inWorkspace(rawTarget);
    if (absolutePath === undefined) return control;
    const isConfirmed = control.dataset["workspaceReferenceCandidate"] === undefined;
    addPending(state, root, directory, { control, rawTarget, absolutePath, label, verified: isConfirmed });
    return control;
  }

  function rememberCard(key: string, card: Element): void {
    state.renderedCards.set(key, card);
    const cards = state.cardsByRoot.get(root) ?? new Map<string, Element>();
    cards.set(key, card);
    state.cardsByRoot.set(root, cards);
  }

  return {
    directory,
    isDocument,
    artifactOf,
    pathOf,
    inWorkspace,
    register,
    addKnown: (relativePath: string) => known.push(relativePath),
    rememberCards() {
      for (const card of root.querySelectorAll<HTMLElement>(".workspace-artifact-card")) {
        const target = card.dataset["workspaceTarget"];
        if (target !== undefined) rememberCard(artifactCardKey(directory, target), card);
      }
    },
    /** A card for the first mention of a document, a link for the others. */
    documentElement({ relativePath, absolutePath }: ResolvedArtifact, label: string | undefined, mention: string) {
      const shown = workspaceArtifactReferenceLabel(label ?? "", relativePath);
      const key = artifactCardKey(directory, relativePath);
      if (!state.cardsByRoot.get(root)?.has(key) && !state.renderedCards.get(key)?.isConnected) {
        const card = createWorkspaceArtifactCard({ relativePath, absolutePath, label: shown });
        rememberCard(key, card);
        return register(card, mention, label === undefined ? referenceBaseName(relativePath) : shown);
      }
      const link = createWorkspacePathLink({ target: relativePath, absolutePath, label: shown });
      setOpenLabel(link, shown);
      return register(link, mention, shown);
    },
  };
}

function decorateLink(pass: DecorationPass, link: HTMLAnchorElement): void {
  const { directory, isDocument } = pass;
  const written = link.getAttribute("href")?.trim() ?? "";
  // A document's links stay as written: they are resolved when they are clicked.
  const href = isDocument ? written : namedFile(written, directory);
  // A link that was decorated before has an icon beside its name.
  const text = (link.querySelector(".workspace-path-link-name") ?? link).textContent.trim();
  const insidePath = pass.inWorkspace(href);

  const url = resolveFileLinkUrl(href, isDocument ? undefined : directory);
  const local = url === undefined ? undefined : fileUrlToPath(url);
  if (url !== undefined && local !== undefined && (/^file:/i.test(href) || insidePath === undefined)) {
    const isDownload = isWorkspaceDownloadLabel(text);
    const label = isDownload ? workspaceLocalOpenLabel(text, local) : text || referenceBaseName(local);
    const inside = pass.inWorkspace(local);
    const element =
      inside === undefined
        ? createLocalFileLink(local, url, label)
        : createWorkspacePathLink({ target: local, absolutePath: inside, label });
    if (isDownload) element.dataset["localizedOpenName"] = referenceBaseName(local);
    link.replaceWith(element);
    return;
  }

  if (/^sandbox:/i.test(href) && insidePath !== undefined) {
    const relativePath = workspaceRelativePath(directory, insidePath);
    if (relativePath !== undefined) pass.addKnown(relativePath);
  }
  const path = pass.pathOf(href);
  // As with a line, a card would lead to the top.
  const hasSection = written.startsWith(`${href}#`);
  const artifact = hasSection ? null : pass.artifactOf(href);
  if (path !== undefined && isWorkspaceDownloadLabel(text)) {
    if (artifact) {
      link.replaceWith(pass.documentElement(artifact, undefined, href));
      return;
    }
    const label = workspaceLocalOpenLabel(text, path);
    const element = createWorkspacePathLink({ target: href, absolutePath: path, label });
    element.dataset["localizedOpenName"] = referenceBaseName(path);
    link.replaceWith(pass.register(element, href, label));
    return;
  }
  if (artifact) {
    const label = text || referenceBaseName(artifact.relativePath);
    link.replaceWith(pass.documentElement(artifact, label, href));
    return;
  }
  if (path === undefined) {
    if (!isFileLikeReferenceIn(directory, href)) return;
    const label = text || href;
    link.replaceWith(pass.register(createReferenceCandidate(href, label), href, label));
    return;
  }
  const label = text || href;
  if (!hasSection) link.setAttribute("href", href);
  link.classList.add("workspace-path-link");
  link.dataset["testid"] = "workspace-path-link";
  markInteractive(link, path, label);
  if (!link.title) link.title = workspaceRelativePath(directory, path) ?? path;
  if (!link.querySelector(".workspace-path-link-icon")) fillPathLink(link, href, label);
  pass.register(link, href, label);
}

function decorateNameAlone(pass: DecorationPass, name: HTMLElement): void {
  const inner = "a, button, code, img, strong, [data-file-reference]";
  if (name.closest(NO_TEXT_REFERENCES) || name.querySelector(inner)) return;
  const label = name.textContent.trim();
  const mention = namedFile(label, pass.directory);
  const entry = pass.pathOf(mention) && textEntry(pass, label, mention, 0, label.length);
  if (entry) name.replaceChildren(entry.element);
}

function decorateText(pass: DecorationPass, text: Text): void {
  const code = text.parentElement?.closest<HTMLElement>("code");
  if (code) decorateInlineCode(pass, code, text);
  else decoratePlainText(pass, text);
}

function decorateInlineCode(pass: DecorationPass, code: HTMLElement, text: Text): void {
  const shown = text.data.trim();
  if (code.textContent.trim() !== shown) return;
  const mention = namedFile(shown, pass.directory);
  const artifact = pass.artifactOf(mention);
  if (artifact) {
    code.replaceWith(pass.documentElement(artifact, referenceBaseName(artifact.relativePath), mention));
    return;
  }
  const absolutePath = pass.pathOf(mention);
  if (absolutePath !== undefined) {
    const link = createWorkspacePathLink({ target: mention, absolutePath, label: shown });
    const start = text.data.indexOf(shown);
    const after = text.data.slice(start + shown.length);
    code.replaceWith(text.data.slice(0, start), pass.register(link, mention, shown), after);
    return;
  }
  if (!isFileLikeReferenceIn(pass.directory, mention)) return;
  code.dataset["workspaceReferenceCandidate"] = mention;
  pass.register(code, mention, shown);
}

interface TextEntry {
  readonly start: number;
  readonly end: number;
  readonly element: HTMLElement;
}

function decoratePlainText(pass: DecorationPass, node: Text): void {
  const text = node.data;
  const entries: TextEntry[] = [];
  for (const mention of findMentions(text, pass.directory)) {
    const position = entries.at(-1)?.end ?? 0;
    if (mention.start < position) continue;
    const entry = textEntry(pass, text, mention.text, mention.start, mention.end);
    if (entry) entries.push({ ...entry, start: Math.max(position, entry.start) });
  }
  if (entries.length === 0) return;
  const pieces: (string | Node)[] = [];
  let position = 0;
  for (const { start, end, element } of entries) {
    if (start > position) pieces.push(text.slice(position, start));
    pieces.push(element);
    position = end;
  }
  if (position < text.length) pieces.push(text.slice(position));
  node.replaceWith(...pieces);
}

function textEntry(
  pass: DecorationPass,
  text: string,
  mention: string,
  start: number,
  end: number,
): TextEntry | undefined {
  const artifact = pass.artifactOf(mention);
  if (artifact) {
    const range = workspaceDownloadMentionRange(text, start, end) ?? { start: labelPrefixedStart(text, start), end };
    return { ...range, element: pass.documentElement(artifact, referenceBaseName(artifact.relativePath), mention) };
  }
  const absolutePath = pass.pathOf(mention);
  if (absolutePath !== undefined) {
    const link = createWorkspacePathLink({ target: mention, absolutePath, label: mention });
    return { start, end, element: pass.register(link, mention, mention) };
  }
  const isBareDocument = !/[/\\]/.test(mention) && workspaceArtifactCardKind(referenceBaseName(mention)) !== null;
  if (!isBareDocument || pass.inWorkspace(mention) === undefined) return undefined;
  return { start, end, element: pass.register(createReferenceCandidate(mention, mention), mention, mention) };
}

/** Bare names follow the files that `sandbox:` links name: they are pointed elsewhere, or stop being links. */
export function reresolvePendingArtifactNames(
  state: WorkspaceDecorationState,
  directory: string,
  artifacts: readonly string[],
): void {
  if (state.changedArtifactNames.size === 0) return;
  const known = knownArtifacts(state, artifacts);
  for (const name of state.changedArtifactNames) {
    const matches = known.filter((path) => artifactNameKey(directory, path) === name).length;
    for (const record of state.pendingByName.get(name) ?? []) {
      if (record.control.isConnected) reresolve(state, directory, known, matches, record);
    }
  }
  state.changedArtifactNames.clear();
}

function reresolve(
  state: WorkspaceDecorationState,
  directory: string,
  known: readonly string[],
  matches: number,
  record: PendingReference,
): void {
  const { rawTarget, label } = record;
  const replaceBy = (control: HTMLElement) => {
    record.control.replaceWith(control);
    state.pendingControls.delete(record.control);
    state.pendingControls.add(control);
    record.control = control;
  };
  if (matches > 1 || (matches === 0 && !record.verified)) {
    replaceBy(createReferenceCandidate(rawTarget, label));
    record.verified = false;
    return;
  }
  const artifact = resolvedArtifact(rawTarget, directory, known);
  const absolutePath = artifact?.absolutePath ?? record.absolutePath;
  if (record.control.getAttribute("data-workspace-path") === absolutePath) return;
  replaceBy(createWorkspacePathLink({ target: artifact?.relativePath ?? rawTarget, absolutePath, label }));
  record.verified = true;
}
