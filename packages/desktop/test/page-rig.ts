import { copyFileSync, mkdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import path from "node:path";
import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { CHANNELS } from "@ostrel/protocol/bridge";
import type { Sender } from "@ostrel/shell/port";
import { createOstrelBridge } from "../src/bridge/bridge";
import { registerIpc } from "../src/ipc/router";
import { createChannels } from "../src/main/channels";
import { createHost, type Host } from "../src/main/host";
import { readHostSettings } from "../src/util/environment";
import { type FakeShell, type FakeWindow, fakeShell, senderOf } from "./fake-shell";

/** A page of a window on `folder/workspace`, with the host's real handlers behind it. */
export interface PageRig {
  readonly host: Host;
  readonly shell: FakeShell;
  readonly window: FakeWindow;
  readonly workspace: string;
  /** As the page sees it. Values are copied on their way, as between processes. */
  readonly bridge: Required<OstrelBridge>;
  /** Past the bridge: what a page could send if it reached the channels. */
  send(member: keyof typeof CHANNELS, ...values: unknown[]): Promise<unknown>;
  sendAs(change: Partial<Sender>, member: keyof typeof CHANNELS, ...values: unknown[]): Promise<unknown>;
}

const copy = (values: unknown[]): unknown[] =>
  JSON.parse(JSON.stringify(values)).map((value: unknown) => value ?? undefined);

export async function pageRig(
  folder: string,
  parts: Parameters<typeof fakeShell>[0] & { readonly session?: string } = {},
): Promise<PageRig> {
  const { session, ...members } = parts;
  const hostFolder = path.join(folder, "packages", "desktop");
  const workspace = path.join(folder, "workspace");
  for (const each of [hostFolder, workspace, path.join(folder, "packages", "app", "dist")]) {
    mkdirSync(each, { recursive: true });
  }
  copyFileSync(path.join(import.meta.dirname, "..", "package.json"), path.join(hostFolder, "package.json"));
  writeFileSync(path.join(folder, "packages", "app", "dist", "index.html"), "");
  const shell = fakeShell({ appData: folder, ...members });
  const settings = readHostSettings({ OSTREL_WORKSPACE: workspace });
  const options = { shell, settings, dataFolder: path.join(folder, "data"), hostFolder };
  const host = createHost(options, () => ({ platform: "linux", absent: [] }));
  registerIpc(shell.messages, host.trust, createChannels(host));
  await host.windows.createWindow();
  const [window] = shell.opened;
  if (!window) throw new Error("no window");
  if (session !== undefined) host.bindings.setSession(window.page.id, session);

  const invoke = async (sender: Sender, channel: string, values: unknown[]) => {
    const answer = await shell.invokeAs(sender, channel, ...copy(values));
    return answer === undefined ? undefined : JSON.parse(JSON.stringify(answer));
  };
  const bridge = createOstrelBridge(
    {
      data: null,
      invoke: (channel, ...values) => invoke(senderOf(window), channel, values),
      send() {},
      on: () => () => {},
      expose() {},
      pathOf: async (file) => file.name,
    },
    { platform: "linux", absent: [] },
  );
  return {
    host,
    shell,
    window,
    workspace,
    bridge: bridge as unknown as Required<OstrelBridge>,
    send: (member, ...values) => invoke(senderOf(window), CHANNELS[member], values),
    sendAs: (change, member, ...values) => invoke(senderOf(window, change), CHANNELS[member], values),
  };
}

export interface MessageEngine {
  readonly url: string;
  /** The routes that were asked. */
  readonly asked: string[];
  /** Messages by session id; `wait` holds the next answers back. */
  messages: Record<string, unknown[]>;
  wait: Promise<void> | null;
  [Symbol.asyncDispose](): Promise<void>;
}

/** An engine that knows messages only, and the host believes that it is its own. */
export async function messageEngine(host: Host): Promise<MessageEngine> {
  const server = createServer(async (request, response) => {
    if (request.url === "/global/health") {
      response.end('{"version":"3.4.0"}');
      return;
    }
    engine.asked.push(request.url ?? "");
    await engine.wait;
    const [, , session = "", , message] = (request.url ?? "").split(/[/?]/);
    const known = engine.messages[session] ?? [];
    const isOne = !request.url?.includes("?");
    const body = isOne ? known.find((each) => (each as { info: { id: string } }).info.id === message) : known;
    response.writeHead(body ? 200 : 404, { "content-type": "application/json" }).end(JSON.stringify(body ?? {}));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const address = server.address();
  const engine: MessageEngine = {
    url: `http://127.0.0.1:${typeof address === "object" ? address?.port : 0}`,
    asked: [],
    messages: {},
    wait: null,
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
  Object.assign(host.engine.state, {
    engineReady: true,
    engineOwned: true,
    engineUrl: engine.url,
  });
  return engine;
}

/** A message of the user with one local attachment. */
export function attachmentMessage(sessionID: string, messageID: string, partID: string, file: string, role = "user") {
  const record = { schema: "ostrel.local-attachment/v1", name: "file", mime: "text/plain", path: file };
  return {
    info: { id: messageID, role, sessionID },
    parts: [{ id: partID, type: "text", synthetic: true, text: "", metadata: { "ostrel.localAttachment": record } }],
  };
}
