import { withTimeout } from "@ostrel/protocol/async";
import type { ToolAttachment } from "@ostrel/protocol/engine";
import { asPlainRecord, isPlainRecord, type PlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import type { Tool, ToolCall, Tools } from "./tools";

const PREFIX = "ostrel_browser_";
const ACTIONS = ["navigate", "snapshot", "type", "click", "press", "scroll", "screenshot"];
const TIME_LIMIT_MS = 60_000;

interface BrowserServer {
  name: string;
  url: string;
  token: string;
}

/** The host's browser server: only this run of the engine gets its address and token. */
export function readBrowserServer(text: string | undefined): BrowserServer | undefined {
  if (!text) return undefined;
  try {
    const { name, url, token } = asPlainRecord(JSON.parse(text)) ?? {};
    if (typeof name === "string" && typeof url === "string" && typeof token === "string") return { name, url, token };
  } catch {
    // Reported below, without the text, which holds the token.
  }
  console.error("The registration of the browser server can't be read");
  return undefined;
}

function ask(server: BrowserServer, signal: AbortSignal, method: string, params: object): Promise<PlainRecord> {
  return withTimeout((limited) => post(server, limited, method, params), { signal, timeoutMs: TIME_LIMIT_MS });
}

async function post(server: BrowserServer, signal: AbortSignal, method: string, params: object): Promise<PlainRecord> {
  const response = await fetch(server.url, {
    method: "POST",
    headers: {
      authorization: `Bearer ${server.token}`,
      "content-type": "application/json",
      accept: "application/json",
    },
    body: JSON.stringify({ jsonrpc: "2.0", id: 1, method, params }),
    signal,
  });
  const reply = asPlainRecord(await response.json()) ?? {};
  const error = asPlainRecord(reply.error);
  if (!response.ok || error)
    throw new Error(stringOrEmpty(error?.message) || `The browser answered ${response.status}`);
  return asPlainRecord(reply.result) ?? {};
}

/** The tools that drive the browser beside the conversation. */
export function browserTools(server: BrowserServer | undefined): Tools {
  const tool =
    (action: string): Tool =>
    async (call: ToolCall) => ({
      title: stringOrEmpty(call.input.url) || action,
      async run() {
        if (!server) throw new Error("No browser is connected. It comes with the Ostrel window.");
        const { tools } = await ask(server, call.signal, "tools/list", {});
        const names = Array.isArray(tools) ? tools.map((each) => stringOrEmpty(asPlainRecord(each)?.name)) : [];
        const name = names.find((each) => each === PREFIX + action) ?? action;
        const { session, messageID, callID } = call;
        const result = await ask(server, call.signal, "tools/call", {
          name,
          arguments: call.input,
          _meta: { sessionID: session.info.id, messageID, callID },
        });
        const content = Array.isArray(result.content) ? result.content.filter(isPlainRecord) : [];
        const output = content.flatMap((each) => (each.type === "text" ? [stringOrEmpty(each.text)] : [])).join("\n");
        if (result.isError === true) throw new Error(output || "The browser could not do that");
        const attachments = content.flatMap((each): ToolAttachment[] => {
          const mime = stringOrEmpty(each.mimeType);
          return each.type === "image" ? [{ mime, url: `data:${mime};base64,${stringOrEmpty(each.data)}` }] : [];
        });
        return { output, metadata: {}, ...(attachments.length > 0 ? { attachments } : {}) };
      },
    });
  return Object.fromEntries(ACTIONS.map((action) => [PREFIX + action, tool(action)]));
}
