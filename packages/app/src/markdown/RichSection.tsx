import { memo, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { translate } from "../i18n/translate";
import { useLocale } from "../i18n/useLocale";
import { useLatest } from "../ui/hooks";
import { ImageLightbox } from "../ui/ImageLightbox";
import { layOutGrowingTables } from "./dom/growingTables";
import { loadWorkspaceImages, markProseImages } from "./dom/images";
import { applyHtmlPatch, type PatchRecord } from "./dom/patch";
import { preserveSelectionDuring } from "./dom/selection";
import { useStreamingFade } from "./dom/useStreamingFade";
import { type CodeBlockStates, decorateCodeBlocks, handleCodeBlockAction } from "./highlight/codeBlockChrome";
import { markWaitingImages } from "./html/remoteImages";
import { useSectionHtml } from "./html/useSectionHtml";
import type { MarkdownProps } from "./markdownProps";
import { proseClasses } from "./proseClasses";
import { createWorkspaceDecorationState, type WorkspaceDecorationState } from "./references/decorationState";
import { guardHeldLinks, holdLinksBack, type LinkStash } from "./references/holdBack";
import { useReferenceDecoration } from "./references/useReferenceDecoration";
import { useReferenceVerification } from "./references/useReferenceVerification";
import { routeSectionClick, routeSectionContextMenu, type SectionActions, type ShownImage } from "./sectionClicks";
import type { OpenTail } from "./sections/openTail";
import "./Markdown.css";

export interface RichMarkdownSectionProps extends MarkdownProps {
  readonly streaming: boolean;
  readonly inert: boolean;
  readonly preserveStructure: boolean;
  /** Identifies the text. */
  readonly textKey: string;
  /** Definitions from other sections that this one refers to. */
  readonly referenceDefinitions?: string | undefined;
  /** Shared by the sections of one text. */
  readonly workspaceDecorationState?: WorkspaceDecorationState | undefined;
  /** Brings what is appended to this section. */
  readonly openTail?: OpenTail | undefined;
}

const NO_ARTIFACTS: readonly string[] = [];

/** One section as HTML: patched in place while it grows, then coloured, linked and clickable. */
export const RichMarkdownSection = memo(function RichMarkdownSection(props: RichMarkdownSectionProps) {
  const { text, textKey, streaming, inert, preserveStructure, className, referenceDefinitions, fetchesFromWeb } = props;
  const { workspaceDirectory: directory, workspaceFilePath, workspaceImageCacheKey, workspaceImageLoader } = props;
  const artifacts = props.workspaceArtifacts ?? NO_ARTIFACTS;
  const locale = useLocale();
  const root = useRef<HTMLDivElement>(null);
  const isAnswer = directory !== undefined && workspaceFilePath === undefined;
  const shown = useSectionHtml({ text, referenceDefinitions, streaming, inert, fetchesFromWeb, isAnswer });
  const { html, isMathPending, renderGrown } = shown;
  // The element gets its HTML once; from then on it is patched.
  const [initialHtml] = useState({ __html: html });
  const [ownDecorationState] = useState(createWorkspaceDecorationState);
  const decorationState = props.workspaceDecorationState ?? ownDecorationState;
  const [shownImage, setShownImage] = useState<ShownImage>();

  const isFinished = !inert && !streaming;
  const isDecorated = isFinished && directory !== undefined;
  const verification = useReferenceVerification(root, html, isDecorated, directory);
  const { references, isPending } = verification;
  const decorationKey = useMemo(() => {
    const accepted = [...references]
      .sort(([a], [b]) => a.localeCompare(b))
      .map(([mention, path]) => `${mention}=${path}`);
    const state = streaming ? "streaming" : "complete";
    return [state, directory ?? "", workspaceFilePath ?? "", ...artifacts, "", ...accepted].join("\0");
  }, [references, streaming, directory, workspaceFilePath, artifacts]);

  // The order of these effects matters: links are held back, the HTML is patched, then it gets its chrome.
  const stash = useRef<LinkStash>(new Map());
  useLayoutEffect(() => {
    if (root.current) holdLinksBack(root.current, isPending, stash.current);
  }, [isPending]);

  const patch = useRef<PatchRecord>(undefined);
  // Links are made of the bare HTML: with another `decorationKey` the section gets it back first.
  useLayoutEffect(() => {
    if (root.current) patch.current = applyHtmlPatch(root.current, html, patch.current, !streaming, streaming);
  }, [html, streaming, decorationKey]);

  useReferenceDecoration({
    root,
    html,
    decorationKey,
    directory: isDecorated ? directory : undefined,
    isDocument: workspaceFilePath !== undefined,
    isLinked: Boolean(props.onWorkspacePreview ?? props.onWorkspaceDownload),
    artifacts,
    references,
    hasVerifier: verification.hasVerifier,
    state: decorationState,
    isPending,
    stash: stash.current,
  });

  const codeStates = useRef<CodeBlockStates>(new Map());
  const seenLocale = useRef(locale);
  // `html` and `decorationKey` tell that the section was patched: new elements get their buttons and labels.
  useLayoutEffect(() => {
    const element = root.current;
    if (!element) return;
    const hasLocaleChanged = seenLocale.current !== locale;
    seenLocale.current = locale;
    if (patch.current?.isLineGrown && !hasLocaleChanged) markTasks(element);
    else furnish(element, { textKey, inert, streaming, codeStates: codeStates.current, hasLocaleChanged });
  }, [html, streaming, decorationKey, textKey, inert, locale]);

  // New elements may hold pictures, too.
  useLayoutEffect(() => {
    const isDocument = isDecorated && workspaceFilePath !== undefined && workspaceImageLoader !== undefined;
    if (isDocument && root.current) markProseImages(root.current, true);
  }, [html, decorationKey, isDecorated, workspaceFilePath, workspaceImageLoader]);
  // Finished HTML may hold new pictures to load. An effect that runs after the paint is a task of its own: no append
  // should bring one.
  const finishedHtml = isDecorated ? html : undefined;
  useEffect(() => {
    if (!root.current || !isDecorated || workspaceFilePath === undefined || !workspaceImageLoader) return undefined;
    return loadWorkspaceImages(root.current, {
      workspaceDirectory: directory,
      markdownPath: workspaceFilePath,
      cacheKey: workspaceImageCacheKey,
      loadImage: workspaceImageLoader,
    });
  }, [
    finishedHtml,
    decorationKey,
    isDecorated,
    directory,
    workspaceFilePath,
    workspaceImageCacheKey,
    workspaceImageLoader,
  ]);

  const latest = useLatest({
    actions: {
      textKey,
      directory,
      documentPath: workspaceFilePath,
      onWorkspacePreview: props.onWorkspacePreview,
      onWorkspaceContextMenu: props.onWorkspaceContextMenu,
      onOpenURL: props.onOpenURL,
      onShowImage: setShownImage,
    } satisfies SectionActions,
    isHeld: () => isPending || verification.isStale(),
  });
  useLayoutEffect(() => {
    const element = root.current;
    if (!element || inert) return undefined;
    const onClick = (event: MouseEvent) => {
      // The right button is the context menu's.
      if (event.button > 1 || handleCodeBlockAction(event, codeStates.current)) return;
      routeSectionClick(event, latest.current.actions);
    };
    const onContextMenu = (event: Event) => routeSectionContextMenu(event, latest.current.actions);
    const stopGuard = guardHeldLinks(element, () => latest.current.isHeld());
    element.addEventListener("click", onClick);
    element.addEventListener("auxclick", onClick);
    element.addEventListener("contextmenu", onContextMenu);
    return () => {
      stopGuard();
      element.removeEventListener("click", onClick);
      element.removeEventListener("auxclick", onClick);
      element.removeEventListener("contextmenu", onContextMenu);
    };
  }, [inert, latest]);

  const fade = useStreamingFade(root, text, streaming);
  const { openTail } = props;
  useLayoutEffect(() => {
    const element = root.current;
    if (!element || !streaming) return undefined;
    return openTail?.show((grown) => {
      const before = patch.current;
      patch.current = applyHtmlPatch(element, renderGrown(grown), before);
      if (patch.current.isLineGrown) markTasks(element);
      else if (patch.current !== before) {
        furnish(element, { textKey, inert, streaming, codeStates: codeStates.current, hasLocaleChanged: false });
      }
      fade.current?.update(grown, true);
    });
  }, [openTail, streaming, textKey, inert, renderGrown, fade]);
  const isWaiting = isMathPending && !preserveStructure;
  return (
    <>
      <div
        ref={root}
        className={proseClasses(undefined, className, streaming, preserveStructure)}
        data-markdown-inert={inert ? "true" : undefined}
        data-markdown-math-pending={isWaiting ? "true" : undefined}
        aria-busy={isWaiting || undefined}
        // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised
        dangerouslySetInnerHTML={initialHtml}
      />
      {shownImage && !inert && (
        <ImageLightbox src={shownImage.src} name={shownImage.name} onClose={() => setShownImage(undefined)} />
      )}
    </>
  );
});

interface FurnishOptions {
  readonly textKey: string;
  readonly inert: boolean;
  readonly streaming: boolean;
  readonly codeStates: CodeBlockStates;
  readonly hasLocaleChanged: boolean;
}

/** Adds frames, toolbars, labels and marks to new elements. */
function furnish(element: Element, options: FurnishOptions): void {
  const { textKey, inert, streaming, codeStates, hasLocaleChanged } = options;
  preserveSelectionDuring(element, () => {
    if (!inert) {
      decorateCodeBlocks(element, codeStates, hasLocaleChanged);
      relabelReferences(element);
    }
    wrapProseTables(element);
    if (!inert) {
      markProseImages(element);
      markWaitingImages(element, textKey);
    }
    markTasks(element);
    widenLists(element);
  });
  layOutGrowingTables(element, streaming);
}

/** "Open …" in the language of the page. */
function relabelReferences(root: Element): void {
  for (const element of root.querySelectorAll("[data-open-label-path]")) {
    const path = element.getAttribute("data-open-label-path") ?? "";
    element.setAttribute("aria-label", translate("conversation.openFile", { path }));
  }
  for (const element of root.querySelectorAll("[data-localized-open-name]")) {
    const path = element.getAttribute("data-localized-open-name") ?? "";
    const name = element.querySelector(".workspace-path-link-name");
    if (name) name.textContent = translate("conversation.openFile", { path });
  }
}

const TASK_NAME_CHARS = 200;

/** A task's box stands in place of the bullet, and a screen reader says which task is done. */
function markTasks(root: Element): void {
  const boxes = root.querySelectorAll('li input[type="checkbox"]');
  for (const [index, box] of boxes.entries()) {
    const item = box.closest("li");
    // A patch takes the class off an item whose text has changed. The last one may have grown and kept it, so it is
    // named anew each time.
    const isMarked = item?.classList.contains("task-item") && box.hasAttribute("aria-label");
    if (!item || (isMarked && index < boxes.length - 1)) continue;
    item.classList.add("task-item");
    box.setAttribute("aria-label", item.textContent.trim().slice(0, TASK_NAME_CHARS));
  }
}

/** Numbers hang left of their items, where those with more than two digits would be cut. */
function widenLists(root: Element): void {
  for (const list of root.querySelectorAll("ol")) {
    const { length } = String(list.start + list.childElementCount - 1);
    if (length > 2) list.style.setProperty("--further-digits", String(length - 2));
  }
}

/** Wide tables scroll by themselves. */
function wrapProseTables(root: Element): void {
  for (const table of root.querySelectorAll("table")) {
    if (table.closest(".prose-table-scroll")) continue;
    const frame = document.createElement("div");
    frame.className = "prose-table-scroll";
    table.replaceWith(frame);
    frame.append(table);
  }
}
