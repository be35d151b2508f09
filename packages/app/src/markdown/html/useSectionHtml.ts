import { useEffect, useMemo, useState } from "react";
import { codeBlockLanguages, hasCodeBlock, highlightCodeBlocksInHtml } from "../highlight/codeBlocks";
import { useCodeHighlighter } from "../highlight/useCodeHighlighter";
import { linkLocalImages } from "./localImages";
import { loadedMathRenderer, loadMathRenderer } from "./mathRenderer";
import { buildSectionHtml, MAX_COLOURED_CHARS, type SectionHtml, type SectionSource } from "./sectionHtml";
import { createStreamingRenderer, type StreamingRenderer } from "./streamingHtml";

export interface ShownSource extends SectionSource {
  readonly streaming: boolean;
  /** A text of the conversation, not of a file in the workspace. */
  readonly isAnswer: boolean;
}

export interface ShownSection {
  readonly html: string;
  /** Formulas are on their way. */
  readonly isMathPending: boolean;
  /** The HTML of the text when it has grown. */
  readonly renderGrown: StreamingRenderer;
}

/** The HTML that a section shows now; formulas and colours come as soon as they are loaded. */
export function useSectionHtml(source: ShownSource): ShownSection {
  const { text, referenceDefinitions, streaming, inert, fetchesFromWeb, isAnswer } = source;
  const [loadedRenderer, setLoadedRenderer] = useState(loadedMathRenderer);
  const [hasMathFailed, setHasMathFailed] = useState(false);
  const renderer = loadedRenderer ?? loadedMathRenderer();
  const [renderGrown] = useState((): StreamingRenderer => {
    const render = createStreamingRenderer(inert);
    return isAnswer ? (grown) => linkLocalImages(render(grown)) : render;
  });
  const section = useMemo((): SectionHtml => {
    if (streaming) return { html: renderGrown(text), length: text.length, lacksMath: false };
    const built = buildSectionHtml({ text, referenceDefinitions, inert, fetchesFromWeb }, renderer);
    return isAnswer ? { ...built, html: linkLocalImages(built.html) } : built;
  }, [text, referenceDefinitions, streaming, inert, fetchesFromWeb, isAnswer, renderer, renderGrown]);

  const { lacksMath } = section;
  useEffect(() => {
    if (!lacksMath) return undefined;
    let isWanted = true;
    loadMathRenderer().then(
      (loaded) => isWanted && setLoadedRenderer(loaded),
      () => isWanted && setHasMathFailed(true),
    );
    return () => {
      isWanted = false;
    };
  }, [lacksMath]);

  const isColoured = !streaming && !inert && section.length <= MAX_COLOURED_CHARS && hasCodeBlock(section.html);
  const languages = useMemo(
    () => (isColoured ? codeBlockLanguages(section.html) : undefined),
    [isColoured, section.html],
  );
  const colours = useCodeHighlighter(isColoured, { languages });
  const html = useMemo(
    () => (colours ? highlightCodeBlocksInHtml(colours.highlighter, section.html, colours.theme) : section.html),
    [colours, section.html],
  );
  return { html, isMathPending: lacksMath && !hasMathFailed, renderGrown };
}
