import { translate } from "../../i18n/translate";
import { dispatchOpenDetail } from "../../state/paneRequests";

/** The frame of a code block on the live page: language, copy, wrap, preview and, for long code, expand. */

interface CodeBlockState {
  readonly wrap: boolean;
  readonly expanded: boolean;
}

/** By the block's position in its section. */
export type CodeBlockStates = Map<number, CodeBlockState>;

const INITIAL: CodeBlockState = { wrap: false, expanded: false };
const CODE_BLOCK_COLLAPSE_LINES = 28;
const COPIED_MS = 1500;

const LABELS: Readonly<Record<string, string>> = {
  TypeScript: "ts typescript",
  TSX: "tsx",
  JavaScript: "js javascript",
  JSX: "jsx",
  Python: "py python",
  Shell: "sh bash shell zsh shellscript",
  JSON: "json",
  JSONC: "jsonc",
  Markdown: "md markdown",
  YAML: "yml yaml",
  CSS: "css",
  HTML: "html htm",
  Rust: "rs rust",
  Go: "go",
  SQL: "sql",
  Diff: "diff patch",
};
const labelByName = new Map(
  Object.entries(LABELS).flatMap(([label, names]) => names.split(" ").map((name) => [name, label] as const)),
);

function codeBlockLanguageLabel(language: string | undefined): string {
  const name =
    language
      ?.trim()
      .toLowerCase()
      .replace(/^language-/, "") ?? "";
  return labelByName.get(name) ?? "";
}

function codeLineCount(code: string): number {
  const text = code.endsWith("\n") ? code.slice(0, -1) : code;
  return text === "" ? 0 : text.split("\n").length;
}

function codeBlockLanguage(pre: Element): string | undefined {
  const marked = pre.getAttribute("data-lang");
  if (marked) return marked;
  const code = [...pre.children].find((child) => child.localName === "code");
  return [...(code?.classList ?? [])].find((name) => name.startsWith("language-"))?.slice("language-".length);
}

/** Builds or refreshes the frames of all code blocks under a live element. */
export function decorateCodeBlocks(root: Element, states: CodeBlockStates, hasLocaleChanged: boolean): void {
  for (const [index, pre] of [...root.querySelectorAll("pre")].entries()) {
    const foreign = pre.closest(".code-block");
    if (foreign && !foreign.matches("figure[data-code-index]")) continue;
    const figure = foreign ?? frameCodeBlock(pre);
    refreshFrame(figure, pre, index, states.get(index) ?? INITIAL, hasLocaleChanged);
  }
}

function frameCodeBlock(pre: Element): Element {
  const figure = makeElement("figure", "code-block");
  const bar = makeElement("figcaption", "code-block-bar");
  const body = makeElement("div", "code-block-body");
  bar.append(makeElement("span", "code-block-lang"), makeElement("span", "code-block-actions"));
  pre.replaceWith(figure);
  body.append(pre);
  figure.append(bar, body);
  return figure;
}

function makeElement(name: string, className: string): HTMLElement {
  const element = document.createElement(name);
  element.className = className;
  return element;
}

function refreshFrame(
  figure: Element,
  pre: Element,
  index: number,
  state: CodeBlockState,
  hasLocaleChanged: boolean,
): void {
  const label = figure.querySelector(":scope > .code-block-bar > .code-block-lang");
  const actions = figure.querySelector(":scope > .code-block-bar > .code-block-actions");
  if (!label || !actions) return;
  const language = codeBlockLanguage(pre);
  const languageLabel = codeBlockLanguageLabel(language);
  const lines = codeLineCount(pre.textContent);
  const isLong = lines > CODE_BLOCK_COLLAPSE_LINES;
  setAttribute(figure, "data-code-index", String(index));
  setAttribute(figure, "data-lang", language);
  setAttribute(figure, "data-wrap", state.wrap ? "true" : undefined);
  const isCollapsed = isLong && !state.expanded;
  // Code that is being written keeps the height that it has reached.
  if (isCollapsed && figure.hasAttribute("data-code-short")) setAttribute(figure, "data-code-grown", "true");
  setAttribute(figure, "data-code-short", isLong ? undefined : "true");
  setAttribute(figure, "data-collapsed", isCollapsed ? "true" : undefined);
  setText(label, languageLabel);

  const preview = actions.querySelector('[data-code-action="preview"]');
  if (languageLabel === "HTML") {
    const button = preview ?? makeAction("preview");
    if (actions.firstElementChild !== button) actions.prepend(button);
    setAttribute(button, "aria-label", translate("code.previewAria"));
    setText(button, translate("code.preview"));
  } else {
    preview?.remove();
  }
  const wrap = actions.querySelector('[data-code-action="wrap"]') ?? appended(actions, makeAction("wrap"));
  setAttribute(wrap, "aria-label", translate("code.wrapAria"));
  setText(wrap, wrapText(state.wrap));
  const existingCopy = actions.querySelector('[data-code-action="copy"]');
  const copy = existingCopy ?? appended(actions, makeAction("copy"));
  setAttribute(copy, "aria-label", translate("code.copyAria"));
  // "Copied" outlives a new drawing, but not a change of language.
  if (!existingCopy || hasLocaleChanged) setText(copy, translate("code.copy"));

  const expand = figure.querySelector(":scope > .code-block-expand");
  if (isLong) setText(expand ?? appended(figure, makeExpandButton()), expandText(state.expanded, lines));
  else expand?.remove();
}

function appended(parent: Element, child: Element): Element {
  parent.append(child);
  return child;
}

function makeAction(action: string): HTMLElement {
  const button = makeElement("button", "code-block-action");
  button.setAttribute("type", "button");
  button.dataset["codeAction"] = action;
  button.dataset["testid"] = `code-block-${action}`;
  return button;
}

function makeExpandButton(): HTMLElement {
  const button = makeAction("expand");
  button.className = "code-block-expand";
  return button;
}

function setAttribute(element: Element, name: string, value: string | undefined): void {
  if (value === undefined) element.removeAttribute(name);
  else if (element.getAttribute(name) !== value) element.setAttribute(name, value);
}

function setText(element: Element, text: string): void {
  if (element.textContent !== text) element.textContent = text;
}

const wrapText = (isWrapped: boolean) => translate(isWrapped ? "code.nowrap" : "code.wrap");
const expandText = (isExpanded: boolean, lines: number) =>
  isExpanded ? translate("code.collapse") : translate("code.expand", { n: lines });

/** Answers whether the click was on one of the buttons; then nobody else handles it. */
export function handleCodeBlockAction(event: Event, states: CodeBlockStates): boolean {
  const button = event.target instanceof Element ? event.target.closest("[data-code-action]") : null;
  if (!button) return false;
  event.preventDefault();
  const block = button.closest(".code-block");
  const code = block?.querySelector("pre")?.textContent ?? "";
  const index = Number(block?.getAttribute("data-code-index") ?? -1);
  const state = states.get(index) ?? INITIAL;
  switch (button.getAttribute("data-code-action")) {
    case "copy":
      // With a line feed at its end a terminal would run a command as soon as it is pasted.
      void copyCode(button, code.replace(/\n+$/, ""));
      break;
    case "wrap": {
      const wrap = !state.wrap;
      states.set(index, { ...state, wrap });
      if (block) setAttribute(block, "data-wrap", wrap ? "true" : undefined);
      setText(button, wrapText(wrap));
      break;
    }
    case "expand": {
      const expanded = !state.expanded;
      states.set(index, { ...state, expanded });
      if (block) setAttribute(block, "data-collapsed", expanded ? undefined : "true");
      setText(button, expandText(expanded, codeLineCount(code)));
      break;
    }
    case "preview":
      dispatchOpenDetail({ kind: "html", html: code, title: translate("code.previewTitle") });
      break;
  }
  return true;
}

async function copyCode(button: Element, code: string): Promise<void> {
  if (!navigator.clipboard) return;
  try {
    await navigator.clipboard.writeText(code);
  } catch {
    setText(button, translate("code.copyFailed"));
    return;
  }
  setText(button, translate("code.copied"));
  setTimeout(() => {
    if (button.isConnected) setText(button, translate("code.copy"));
  }, COPIED_MS);
}
