import type { ShikiTransformer } from "@shikijs/core";
import { Fragment, type RefObject, useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import { COLOURING_LIMITS, normalizeCodeLanguage } from "../../markdown/highlight/languages";
import { previewSyntaxTheme, subscribeCodeTheme } from "../../markdown/highlight/themes";
import { useCodeHighlighter } from "../../markdown/highlight/useCodeHighlighter";
import { ChunkedPlainText } from "../../ui/ChunkedPlainText";
import { LongText } from "../../ui/LongText";
import { useKeptPlace } from "./keptPlace";
import "./CodePreview.css";

const HIGHLIGHT_MAX_CHARS = 120_000;
const HIGHLIGHT_MAX_LINES = 4000;

export interface CodePreviewProps {
  /** Its ending tells the language. */
  readonly name: string;
  /** Where the file lies: the reader's place in it is remembered. */
  readonly path?: string;
  readonly content: string;
  /** From 1. */
  readonly line?: number | undefined;
  /** Another key shows the line again. */
  readonly revealKey?: string | undefined;
  /** The text was edited while it was read: the reader stays where he is. */
  readonly keepsPlace?: boolean;
}

function isLineNumber(line: number | undefined): line is number {
  return line !== undefined && Number.isSafeInteger(line) && line > 0;
}

/** A text file: at once as it is, a moment later in colours. */
export function CodePreview({ name, path, content, line, revealKey, keepsPlace = false }: CodePreviewProps) {
  const root = useRef<HTMLDivElement>(null);
  const html = useHighlightedCode(name, content);
  const wasHere = useKeptPlace(root, { file: path, request: isLineNumber(line) ? revealKey : undefined });
  useTargetLine(root, { line, revealKey, keepsPlace: keepsPlace || wasHere, content, html });
  return (
    <div
      ref={root}
      className="code-preview"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: long texts scroll here, so the keyboard must reach it
      tabIndex={0}
      role="region"
      aria-label={name}
    >
      {html === undefined ? (
        <pre>
          <LongText text={content} renderPiece={isLineNumber(line) ? renderLines : renderText} />
        </pre>
      ) : (
        // biome-ignore lint/security/noDangerouslySetInnerHtml: the highlighter escapes the file's text
        <div data-preview-renderer="syntax-highlighted" dangerouslySetInnerHTML={{ __html: html }} />
      )}
    </div>
  );
}

const renderText = (piece: string) => <ChunkedPlainText text={piece} />;

/** The line feeds stand between the lines: within a marked one they wouldn't begin the next. */
const renderLines = (piece: string) =>
  piece.split("\n").map((line, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place in the text
    <Fragment key={index}>
      {index > 0 && "\n"}
      <span className="line">
        <ChunkedPlainText text={line} />
      </span>
    </Fragment>
  ));

function countLineFeeds(text: string, limit: number): number {
  let count = 0;
  for (let at = text.indexOf("\n"); at >= 0 && count <= limit; at = text.indexOf("\n", at + 1)) count += 1;
  return count;
}

/** The text stands on the page's own surface, not on that of the theme. */
const PAGE_BACKGROUND: ShikiTransformer = {
  pre({ properties }) {
    properties["style"] = String(properties["style"] ?? "").replace(/background-color:[^;]*;?/, "");
  },
};

/**
 * The text in colours, computed while the plain text is on show, or its last version in colours. Nothing for large files
 * and while it isn't ready.
 */
function useHighlightedCode(name: string, content: string): string | undefined {
  const language = normalizeCodeLanguage(/\.([a-z0-9]+)$/i.exec(name)?.[1]);
  const isSmall =
    content.length <= HIGHLIGHT_MAX_CHARS && countLineFeeds(content, HIGHLIGHT_MAX_LINES) < HIGHLIGHT_MAX_LINES;
  const syntax = useCodeHighlighter(isSmall, { languages: [language], reviewThemes: true });
  const theme = useSyncExternalStore(subscribeCodeTheme, previewSyntaxTheme);
  const [html, setHtml] = useState<string>();
  const highlighter = isSmall ? syntax?.highlighter : undefined;
  useEffect(() => {
    if (!highlighter) {
      setHtml(undefined);
      return undefined;
    }
    let timer: ReturnType<typeof setTimeout>;
    const frame = requestAnimationFrame(() => {
      timer = setTimeout(() => {
        try {
          const options = { ...COLOURING_LIMITS, lang: language, theme, transformers: [PAGE_BACKGROUND] };
          setHtml(highlighter.codeToHtml(content, options));
        } catch {
          setHtml(undefined); // the plain text stays
        }
      });
    });
    return () => {
      cancelAnimationFrame(frame);
      clearTimeout(timer);
    };
  }, [highlighter, content, language, theme]);
  return highlighter && html;
}

interface Target {
  readonly line: number | undefined;
  readonly revealKey: string | undefined;
  readonly keepsPlace: boolean;
  readonly content: string;
  readonly html: string | undefined;
}

const TARGET_ATTRIBUTE = "data-target-line";

/** Marks the wanted line and brings it to the middle, also after the colours have replaced the plain text. */
function useTargetLine(root: RefObject<HTMLElement | null>, wanted: Target): void {
  const { line, revealKey, keepsPlace, content, html } = wanted;
  // biome-ignore lint/correctness/useExhaustiveDependencies: other elements stand there, or the line is asked for again
  useLayoutEffect(() => {
    const view = root.current;
    if (!view) return undefined;
    const reveal = () => {
      const lines = isLineNumber(line) ? view.querySelectorAll<HTMLElement>(".line") : undefined;
      const target = lines?.[Math.min(line ?? 0, lines.length) - 1];
      for (const marked of view.querySelectorAll(`[${TARGET_ATTRIBUTE}]`)) {
        if (marked !== target) marked.removeAttribute(TARGET_ATTRIBUTE);
      }
      if (!target || target.hasAttribute(TARGET_ATTRIBUTE)) return;
      target.setAttribute(TARGET_ATTRIBUTE, "");
      if (!keepsPlace) target.scrollIntoView({ block: "center", inline: "nearest" });
    };
    for (const marked of view.querySelectorAll(`[${TARGET_ATTRIBUTE}]`)) marked.removeAttribute(TARGET_ATTRIBUTE);
    reveal();
    const changes = new MutationObserver(reveal);
    changes.observe(view, { childList: true, subtree: true });
    return () => changes.disconnect();
  }, [root, line, revealKey, content, html]);
}
