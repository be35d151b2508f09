import type { PlainRecord } from "@ostrel/protocol/records";
import type { BrowserToolRequest } from "./browser-mcp";
import type { PageElement, PageSnapshot } from "./guest-page";

/** Text is typed in pieces of at most this length. The `u` flag keeps characters of two units whole. */
const TYPED_PIECE = /.{1,4096}/gsu;
const PICTURE_SIZE = { maxWidth: 1280, maxHeight: 1280 };

export interface ToolResult {
  readonly content: readonly (
    | { readonly type: "text"; readonly text: string }
    | { readonly type: "image"; readonly data: string; readonly mimeType: string }
  )[];
}

export interface BrowserToolCall {
  readonly ownerID: number;
  readonly browserID: string;
  readonly request: Pick<BrowserToolRequest, "tool" | "input">;
  readonly platform: string;
  /** Runs one action on the tab; it refuses as soon as the conversation is no longer on screen. */
  readonly use: (ownerID: number, input: PlainRecord) => Promise<PlainRecord>;
}

/** Turns a tool call of the agent into actions on one tab. */
export async function executeBrowserMcpRequest(call: BrowserToolCall): Promise<ToolResult> {
  const { ownerID, browserID, request, platform, use } = call;
  const { input } = request;
  const act = (action: string, fields: PlainRecord = {}) => use(ownerID, { ...fields, browserID, action });
  const snapshot = async () => asSnapshot(await act("inspect"));
  const answerWithPage = async () => textResult(describeSnapshot(await snapshot()));

  /** Brings an element into the view and gives its place. */
  async function locate(ref: string): Promise<PageElement> {
    const find = async () => {
      const page = await snapshot();
      const element = page.elements.find((candidate) => candidate.ref === ref);
      if (!element) throw new Error(`The page has no element ${ref} any more. Take a new snapshot.`);
      return { page, element };
    };
    const { page, element } = await find();
    if (element.visible) return element;
    await act("scroll", { deltaX: element.x - page.width / 2, deltaY: element.y - page.height / 2 });
    const moved = (await find()).element;
    if (!moved.visible) throw new Error(`Element ${ref} can't be scrolled into view`);
    return moved;
  }

  async function press(chord: string): Promise<void> {
    // A plus sign at the end is the key itself.
    const names = chord.trim().split(/\+(?!$)/);
    const key = names.pop();
    const modifiers = names.map((name) =>
      name.toLowerCase() === "controlormeta" ? (platform === "darwin" ? "meta" : "control") : name,
    );
    await act("key", { key, ...(modifiers.length > 0 ? { modifiers } : {}) });
  }

  switch (request.tool) {
    case "navigate":
      await act("navigate", { url: textOf(input, "url").trim() });
      return answerWithPage();
    case "snapshot":
      return answerWithPage();
    case "click": {
      const { button, clickCount } = input;
      const place = input["ref"] === undefined ? { x: input["x"], y: input["y"] } : await locate(textOf(input, "ref"));
      await act("click", { x: place.x, y: place.y, button, clickCount });
      return answerWithPage();
    }
    case "type": {
      const text = textOf(input, "text");
      if (input["ref"] !== undefined) {
        const { x, y } = await locate(textOf(input, "ref"));
        await act("click", { x, y });
      }
      if (input["clear"] === true) {
        await press("ControlOrMeta+A");
        await press("Delete");
      }
      for (const piece of text.match(TYPED_PIECE) ?? []) await act("type", { text: piece });
      if (input["submit"] === true) await press("Enter");
      return answerWithPage();
    }
    case "press":
      await press(textOf(input, "key"));
      return answerWithPage();
    case "scroll": {
      const place = input["ref"] === undefined ? {} : await locate(textOf(input, "ref"));
      const { height } = await snapshot();
      const { deltaX, deltaY = deltaX === undefined ? Math.round(height * 0.75) : undefined } = input;
      await act("scroll", { ...pointOf(place), deltaX, deltaY });
      return answerWithPage();
    }
    case "screenshot": {
      const { data, mimeType, url } = await act("screenshot", PICTURE_SIZE);
      return {
        content: [
          { type: "text", text: `Picture of ${url}` },
          { type: "image", data: String(data), mimeType: String(mimeType) },
        ],
      };
    }
    default:
      throw new Error(`Unknown browser tool: ${request.tool.slice(0, 100)}`);
  }
}

function textOf(input: PlainRecord, key: string): string {
  const value = input[key];
  if (typeof value !== "string") throw new Error(`The browser tool needs a text in "${key}"`);
  return value;
}

function pointOf(place: Partial<PageElement>): PlainRecord {
  return place.x === undefined ? {} : { x: place.x, y: place.y };
}

function asSnapshot(result: PlainRecord): PageSnapshot {
  const { url, title, text, width, height, scrollY, scrollHeight, elements } = result;
  return {
    url: String(url),
    title: String(title),
    text: String(text),
    width: Number(width),
    height: Number(height),
    scrollY: Number(scrollY),
    scrollHeight: Number(scrollHeight),
    elements: Array.isArray(elements) ? elements : [],
  };
}

function textResult(text: string): ToolResult {
  return { content: [{ type: "text", text }] };
}

function describeSnapshot(page: PageSnapshot): string {
  const below = Math.max(0, page.scrollHeight - page.scrollY - page.height);
  return [
    `Page: ${page.title}`,
    `URL: ${page.url}`,
    `View: ${page.width} x ${page.height}, ${page.scrollY} above, ${below} below`,
    "",
    "Elements:",
    ...page.elements.map(describeElement),
    "",
    "Text:",
    page.text,
  ].join("\n");
}

function describeElement({ ref, role, name, value, disabled, checked, visible }: PageElement): string {
  const marks = [
    value ? `value ${JSON.stringify(value)}` : "",
    checked ? "checked" : "",
    disabled ? "disabled" : "",
    visible ? "" : "outside the view",
  ].filter(Boolean);
  return `[${ref}] ${role} ${JSON.stringify(name)}${marks.length > 0 ? ` (${marks.join(", ")})` : ""}`;
}
