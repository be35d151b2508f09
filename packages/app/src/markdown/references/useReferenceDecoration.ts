import { type RefObject, useLayoutEffect } from "react";
import { resolveFileReferenceInWorkspace } from "../../thread/models/references";
import { workspaceRelativePath } from "../../util/paths";
import { preserveSelectionDuring } from "../dom/selection";
import { UNREFERENCED } from "./candidates";
import { decorateWorkspaceReferences, reresolvePendingArtifactNames } from "./decoration";
import { addInferredArtifacts, forgetRoot, pruneRoot, type WorkspaceDecorationState } from "./decorationState";
import { holdLinksBack, type LinkStash } from "./holdBack";

export interface ReferenceDecorationInput {
  readonly root: RefObject<HTMLElement | null>;
  readonly html: string;
  readonly decorationKey: string;
  /** Nothing while the section can't be decorated. */
  readonly directory: string | undefined;
  readonly isDocument: boolean;
  /** The view handles clicks on files. */
  readonly isLinked: boolean;
  readonly artifacts: readonly string[];
  readonly references: ReadonlyMap<string, string>;
  readonly hasVerifier: boolean;
  readonly state: WorkspaceDecorationState;
  readonly isPending: boolean;
  readonly stash: LinkStash;
}

/** Decorates a finished section after each patch, and takes back what it told the other sections when it goes. */
export function useReferenceDecoration(input: ReferenceDecorationInput): void {
  const { root, html, decorationKey, directory, isLinked, artifacts, references, hasVerifier, state } = input;
  const { isDocument, isPending, stash } = input;

  useLayoutEffect(() => {
    const element = root.current;
    if (!element || directory === undefined) return undefined;
    const remove = addInferredArtifacts(state, directory, sandboxFiles(html, directory));
    return () => {
      remove();
      forgetRoot(state, element);
    };
  }, [root, html, directory, state]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each patch takes the decoration away
  useLayoutEffect(() => {
    const element = root.current;
    if (!element || directory === undefined || !isLinked) return undefined;
    let isCurrent = true;
    // The other sections of the text first tell which files they name.
    queueMicrotask(() => {
      if (!isCurrent) return;
      preserveSelectionDuring(element, () => {
        pruneRoot(state, element);
        const known = { artifacts, verified: references, hasVerifier, state };
        decorateWorkspaceReferences({ root: element, directory, isDocument, ...known });
        if (!hasVerifier) reresolvePendingArtifactNames(state, directory, artifacts);
      });
      if (isPending) holdLinksBack(element, true, stash);
    });
    return () => {
      isCurrent = false;
    };
  }, [root, html, decorationKey, directory, isDocument, isLinked, artifacts, references, hasVerifier, state]);
}

/** Files of the workspace that the section's `sandbox:` links name. */
function sandboxFiles(html: string, directory: string): string[] {
  if (!/sandbox:/i.test(html)) return [];
  const template = document.createElement("template");
  template.innerHTML = html;
  return [...template.content.querySelectorAll("a[href]")].flatMap((link) => {
    const href = link.getAttribute("href") ?? "";
    if (!/^sandbox:/i.test(href) || link.closest(UNREFERENCED)) return [];
    const path = resolveFileReferenceInWorkspace(directory, href)?.absolutePath;
    const relativePath = path === undefined ? undefined : workspaceRelativePath(directory, path);
    return relativePath === undefined ? [] : [relativePath];
  });
}
