/** The tools as the agent sees them. */

interface BrowserTool {
  readonly name: string;
  readonly description: string;
  readonly inputSchema: {
    readonly type: "object";
    readonly properties: Readonly<Record<string, object>>;
    readonly required?: readonly string[];
    readonly additionalProperties: false;
  };
}

function tool(
  name: string,
  description: string,
  properties: Readonly<Record<string, object>> = {},
  required: readonly string[] = [],
): BrowserTool {
  return {
    name,
    description,
    inputSchema: {
      type: "object",
      properties,
      ...(required.length > 0 ? { required } : {}),
      additionalProperties: false,
    },
  };
}

const text = (description: string) => ({ type: "string", description });
const number = (description: string) => ({ type: "number", description });
const REF = text('Reference of an element from the last snapshot, as "e12".');

export const BROWSER_TOOLS: readonly BrowserTool[] = [
  tool(
    "navigate",
    "Open a web page in the browser beside the conversation. The user sees it. Answers with a snapshot.",
    { url: text("An http or https address.") },
    ["url"],
  ),
  tool("snapshot", "Read the open page: its address, title, text, and the elements that can be used."),
  tool("click", "Click an element of the open page, by its reference or at a point.", {
    ref: REF,
    x: number("Distance from the left edge of the view, in points."),
    y: number("Distance from the top edge of the view, in points."),
    button: { type: "string", enum: ["left", "right", "middle"] },
    clickCount: { type: "integer", minimum: 1, maximum: 3 },
  }),
  tool(
    "type",
    "Type text into a field. With a reference the field is clicked first.",
    {
      ref: REF,
      text: text("The text to type."),
      clear: { type: "boolean", description: "Replace what the field holds." },
      submit: { type: "boolean", description: "Press Enter afterwards." },
    },
    ["text"],
  ),
  tool(
    "press",
    "Press a key or a chord in the open page.",
    { key: text('As "Enter", "PageDown" or "ControlOrMeta+A".') },
    ["key"],
  ),
  tool("scroll", "Scroll the open page.", {
    deltaY: number("Points to scroll down; negative scrolls up. Three quarters of the view by default."),
    deltaX: number("Points to scroll to the right."),
    ref: REF,
  }),
  tool("screenshot", "Take a picture of the visible part of the open page."),
];
