import "../../packages/app/src/ui/tokens.css";
import "../../packages/app/src/ui/base.css";
import DOMPurify from "dompurify";
import { marked } from "marked";
import type { ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import ReactMarkdown from "react-markdown";
import remarkGfm from "remark-gfm";
import { Streamdown } from "streamdown";
import * as streamingMarkdown from "streaming-markdown";
import { Markdown } from "../../packages/app/src/markdown/Markdown";

/** Draws the text as far as it has come. */
interface View {
  show(text: string, streaming: boolean): void;
  remove(): void;
}

const answer = document.getElementById("answer") ?? document.body;

function reactView(draw: (text: string, streaming: boolean) => ReactNode): () => View {
  return () => {
    const root = createRoot(answer);
    return {
      show: (text, streaming) => flushSync(() => root.render(draw(text, streaming))),
      remove: () => root.unmount(),
    };
  };
}

/** All of them show GitHub's dialect. */
const GFM = [remarkGfm];

const VIEWS = {
  ostrel: reactView((text, streaming) => <Markdown text={text} streaming={streaming} streamingKey="answer" />),
  streamdown: reactView((text, streaming) => (
    <Streamdown isAnimating={streaming} controls={false}>
      {text}
    </Streamdown>
  )),
  "react-markdown": reactView((text) => <ReactMarkdown remarkPlugins={GFM}>{text}</ReactMarkdown>),
  "streaming-markdown": () => {
    const parser = streamingMarkdown.parser(streamingMarkdown.default_renderer(answer));
    let written = 0;
    return {
      show(text) {
        streamingMarkdown.parser_write(parser, text.slice(written));
        written = text.length;
      },
      remove: () => answer.replaceChildren(),
    };
  },
  "marked + dompurify": () => ({
    show(text) {
      answer.innerHTML = DOMPurify.sanitize(marked.parse(text, { async: false }));
    },
    remove: () => answer.replaceChildren(),
  }),
} satisfies Record<string, () => View>;

export type ViewName = keyof typeof VIEWS;

const QUIET_FRAMES = 20;
const MAX_SETTLING_MS = 15_000;

/** Until nothing changes any more: formulas, colours and the like come later. */
async function untilQuiet(): Promise<void> {
  let quietFrames = 0;
  const observer = new MutationObserver(() => {
    quietFrames = 0;
  });
  observer.observe(answer, { childList: true, subtree: true, attributes: true, characterData: true });
  const deadline = performance.now() + MAX_SETTLING_MS;
  for (; quietFrames < QUIET_FRAMES && performance.now() < deadline; quietFrames += 1) await nextFrame();
  observer.disconnect();
}

const nextFrame = () => new Promise(requestAnimationFrame);

export interface StreamRun {
  readonly view: ViewName;
  readonly text: string;
  /** What stands already when the measuring begins. */
  readonly from: number;
  readonly ends: readonly number[];
  readonly budgetMs: number;
}

export interface StreamResult {
  /** For each append: drawing and layout, in ms. */
  readonly durations: readonly number[];
  readonly chars: number;
}

let current: View | undefined;

const bench = {
  /** The conversation lets new text fade in; beside others, which don't, it is left out. */
  setFading(isFading: boolean): void {
    answer.className = isFading ? "assistant-final-answer" : "";
  },
  /** Brings the view to its start, outside the measuring. */
  async prepare({ view, text, from }: StreamRun): Promise<void> {
    current = VIEWS[view]();
    current.show(text.slice(0, from), true);
    if (from > 0) await untilQuiet();
  },
  /** One append per frame. */
  async stream({ text, from, ends, budgetMs }: StreamRun): Promise<StreamResult> {
    const durations: number[] = [];
    const startedAt = performance.now();
    let shown = from;
    for (const end of ends) {
      await nextFrame();
      const start = performance.now();
      current?.show(text.slice(0, end), true);
      // As in a conversation, the end stays in view. This lays the page out.
      document.documentElement.scrollTop = document.documentElement.scrollHeight;
      durations.push(performance.now() - start);
      shown = end;
      if (performance.now() - startedAt > budgetMs) break;
    }
    return { durations, chars: shown - from };
  },
  finish(): void {
    current?.remove();
    current = undefined;
  },
  /** Nodes that were taken out again while the text grew, per 1,000 characters. */
  async countReplaced(run: StreamRun): Promise<number> {
    let removed = 0;
    const count = (records: MutationRecord[]) => {
      for (const record of records) removed += record.removedNodes.length;
    };
    const observer = new MutationObserver(count);
    await bench.prepare(run);
    observer.observe(answer, { childList: true, subtree: true });
    const { chars } = await bench.stream(run);
    count(observer.takeRecords());
    observer.disconnect();
    bench.finish();
    return (removed / chars) * 1000;
  },
  /** Until a finished text can be read, in ms. */
  async readable(text: string): Promise<number> {
    const start = performance.now();
    const view = VIEWS.ostrel();
    view.show(text, false);
    while (answer.querySelector("[data-markdown-preparing], [data-markdown-math-pending]")) await nextFrame();
    const duration = performance.now() - start;
    view.remove();
    return duration;
  },
};

export type MarkdownBench = typeof bench;
Object.assign(globalThis, { bench });
