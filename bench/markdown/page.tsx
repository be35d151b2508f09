import "../../packages/app/src/ui/tokens.css";
import "../../packages/app/src/ui/base.css";
import DOMPurify from "dompurify";
import { Lexer, marked } from "marked";
import type { ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import ReactMarkdown from "react-markdown";
import remarkGfm from "remark-gfm";
import { Streamdown } from "streamdown";
import * as streamingMarkdown from "streaming-markdown";
import { Markdown } from "../../packages/app/src/markdown/Markdown";

/** Draws the text as far as it has come. */
type View = (text: string, streaming: boolean) => void;

const conversation = document.getElementById("conversation") ?? document.body;

function reactView(draw: (text: string, streaming: boolean) => ReactNode): (answer: HTMLElement) => View {
  return (answer) => {
    const root = createRoot(answer);
    return (text, streaming) => flushSync(() => root.render(draw(text, streaming)));
  };
}

/** Every renderer shows GitHub's dialect of Markdown. */
const GFM = [remarkGfm];

const VIEWS = {
  ostrel: reactView((text, streaming) => <Markdown text={text} streaming={streaming} streamingKey="answer" />),
  streamdown: reactView((text, streaming) => (
    <Streamdown isAnimating={streaming} controls={false}>
      {text}
    </Streamdown>
  )),
  "react-markdown": reactView((text) => <ReactMarkdown remarkPlugins={GFM}>{text}</ReactMarkdown>),
  "streaming-markdown": (answer) => {
    const parser = streamingMarkdown.parser(streamingMarkdown.default_renderer(answer));
    let written = 0;
    return (text, streaming) => {
      streamingMarkdown.parser_write(parser, text.slice(written));
      written = text.length;
      if (!streaming) streamingMarkdown.parser_end(parser);
    };
  },
  "marked + dompurify": (answer) => (text) => {
    answer.innerHTML = DOMPurify.sanitize(marked.parse(text, { async: false }));
  },
} satisfies Record<string, (answer: HTMLElement) => View>;

export type ViewName = keyof typeof VIEWS;

/** Adds an answer below the earlier ones, with the class that makes new text fade in, as in a conversation. */
function addAnswer(name: ViewName): View {
  const answer = document.createElement("div");
  answer.className = "assistant-final-answer";
  conversation.append(answer);
  return VIEWS[name](answer);
}

const nextFrame = () => new Promise(requestAnimationFrame);
const QUIET_FRAMES = 6;

/** Until nothing changes any more: some views draw a long text piece by piece. */
async function untilQuiet(): Promise<void> {
  let quietFrames = 0;
  const observer = new MutationObserver(() => {
    quietFrames = 0;
  });
  observer.observe(conversation, { childList: true, subtree: true, attributes: true, characterData: true });
  for (; quietFrames < QUIET_FRAMES; quietFrames += 1) await nextFrame();
  observer.disconnect();
}

/** As in a conversation, the end stays in view. This lays the page out. */
function follow(): void {
  document.documentElement.scrollTop = document.documentElement.scrollHeight;
}

/** A piece of a text that is written while the clock runs. */
export interface Stretch {
  /** How much of the text is shown already. */
  readonly from: number;
  readonly ends: readonly number[];
}

let growing: { readonly show: View; readonly text: string } | undefined;

/** One append per frame, each marked for the trace. A slow view stops early. Answers how many characters it took. */
async function write({ from, ends }: Stretch, budgetMs: number): Promise<number> {
  const deadline = performance.now() + budgetMs;
  let shown = from;
  for (const end of ends) {
    await nextFrame();
    performance.mark("append");
    growing?.show(growing.text.slice(0, end), true);
    follow();
    shown = end;
    if (performance.now() > deadline) break;
  }
  // Waits for the work that a view has put off, since it belongs to the view's cost.
  await untilQuiet();
  performance.mark("rest");
  return shown - from;
}

const bench = {
  write,
  begin(name: ViewName, text: string): void {
    growing = { show: addAnswer(name), text };
  },
  /** Brings the text to a length, outside the measuring. */
  async skipTo(length: number): Promise<void> {
    growing?.show(growing.text.slice(0, length), true);
    await untilQuiet();
    follow();
  },
  /** Nodes that are taken out again, and characters that pass the lexer of `marked`, for each character shown. */
  async count(stretch: Stretch): Promise<{ replaced: number; lexed: number }> {
    let replaced = 0;
    let lexed = 0;
    const observer = new MutationObserver((records) => {
      for (const { removedNodes } of records) replaced += removedNodes.length;
    });
    observer.observe(conversation, { childList: true, subtree: true });
    const { lex } = Lexer.prototype;
    Lexer.prototype.lex = function (source) {
      lexed += source.length;
      return lex.call(this, source);
    };
    const { lexInline } = Lexer;
    Lexer.lexInline = (source, options) => {
      lexed += source.length;
      return lexInline(source, options);
    };
    const chars = await write(stretch, Number.POSITIVE_INFINITY);
    Lexer.prototype.lex = lex;
    Lexer.lexInline = lexInline;
    observer.disconnect();
    return { replaced: replaced / chars, lexed: lexed / chars };
  },
  /** Milliseconds until the end of a finished text can be read, and until all of it is there. */
  async readable(name: ViewName, text: string): Promise<{ readonly endMs: number; readonly wholeMs: number }> {
    const start = performance.now();
    addAnswer(name)(text, false);
    const hidden = "[data-markdown-preparing], [data-markdown-math-pending]";
    const waiting = () => [...conversation.getElementsByClassName("markdown-progressive-waiting")];
    const isInView = (element: Element) => element.getBoundingClientRect().bottom > 0;
    do {
      await nextFrame();
      follow();
    } while (conversation.querySelector(hidden) || !conversation.querySelector("p") || waiting().some(isInView));
    // The next task begins when the frame has been painted.
    await new Promise((resolve) => setTimeout(resolve));
    const endMs = performance.now() - start;
    while (waiting().length > 0) await nextFrame();
    return { endMs, wholeMs: performance.now() - start };
  },
  /** An answer that arrives in a few large pieces, ends, and stays on the page. */
  async keep(name: ViewName, text: string, pieces: number): Promise<void> {
    const show = addAnswer(name);
    for (let piece = 1; piece <= pieces; piece += 1) {
      show(text.slice(0, Math.ceil((text.length * piece) / pieces)), true);
      await nextFrame();
    }
    show(text, false);
    await untilQuiet();
  },
};

export type MarkdownBench = typeof bench;
Object.assign(globalThis, { bench });
