import type { BridgeMembers } from "@ostrel/protocol/bridge";
import type { BridgeHost } from "@ostrel/shell/bridge-host";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { createOstrelBridge, createRecoveryBridge } from "./bridge";

let sent: unknown[][];
let reply: unknown;
let listeners: Map<string, Set<(...values: unknown[]) => void>>;
let host: BridgeHost;
let bridge: BridgeMembers;
const tell = (channel: string, ...values: unknown[]) => {
  for (const listener of [...(listeners.get(channel) ?? [])]) listener(...values);
};

beforeEach(() => {
  sent = [];
  reply = undefined;
  listeners = new Map();
  host = {
    data: null,
    invoke: async (...message) => {
      sent.push(message);
      if (reply instanceof Error) throw reply;
      return reply;
    },
    send() {},
    on(channel, listener) {
      const known = listeners.get(channel) ?? new Set();
      listeners.set(channel, known.add(listener));
      return () => known.delete(listener);
    },
    expose() {},
    pathOf: async () => "",
  };
  bridge = createOstrelBridge(host, { platform: "linux", absent: [] }) as unknown as BridgeMembers;
});

describe("requests", () => {
  const call = (member: keyof BridgeMembers, ...values: unknown[]) =>
    (bridge[member] as unknown as (...values: unknown[]) => Promise<unknown>)(...values);

  it.each<[keyof BridgeMembers, unknown[], unknown[]]>([
    ["getServer", ["anything"], ["ostrel:get-server"]],
    ["setActiveSession", [null], ["ostrel:set-active-session", null]],
    [
      "openLocalFile",
      [{ path: "/a", sessionID: "", more: 1 }],
      ["ostrel:open-local-file", { path: "/a", sessionID: "" }],
    ],
    ["showFileContextMenu", [{ path: "/a", allowAddToChat: 1 }], ["ostrel:doc-file-context-menu", { path: "/a" }]],
    ["existingWorkspaceFiles", [{ paths: [], more: 1 }], ["ostrel:existing-workspace-files", { paths: [] }]],
    ["showAppMenuCascade", [{ x: 0, y: 100_000 }], ["ostrel:show-app-menu-cascade", { x: 0, y: 100_000 }]],
    ["verifyKnowledgeNexilToken", [{ token: "t", more: 1 }], ["ostrel:knowledge-token-test", { token: "t" }]],
  ])("%s sends what the host needs", async (member, values, message) => {
    await call(member, ...values);
    expect(sent).toEqual([message]);
  });

  it.each<[keyof BridgeMembers, unknown, string]>([
    ["setActiveSession", "", "invalid active session"],
    ["showAppMenuCascade", { x: 0, y: 100_001 }, "invalid app menu anchor"],
    ["getOnboardingState", { legacyProfile: 1 }, "invalid onboarding initialization"],
    ["setUpdateBetaEnabled", 1, "Invalid update preference"],
    ["showAppMenu", "window", "invalid app menu"],
  ])("%s refuses through its promise", async (member, input, message) => {
    await expect(call(member, input)).rejects.toThrow(message);
    expect(sent).toEqual([]);
  });

  it("checks what comes back, where the page relies on its shape", async () => {
    reply = { version: 1, status: "pending", more: 1 };
    expect(await bridge.completeOnboarding()).toEqual({ version: 1, status: "pending" });
    reply = { action: "paste" };
    await expect(bridge.showTerminalContextMenu({ selectionText: "", canPaste: true })).rejects.toThrow(
      "invalid terminal menu result",
    );
    reply = new Error("from the host");
    await expect(bridge.getVersion()).rejects.toThrow("from the host");
  });

  it("leaves out what the machine can't do", () => {
    const members = createOstrelBridge(host, { platform: "linux", absent: ["pickDirectory"] });
    expect(["pickDirectory" in members, "getServer" in members]).toEqual([false, true]);
  });

  it("asks for the recovery reload with one valid nonce, and nothing else", async () => {
    const { reload } = createRecoveryBridge(host);
    await expect(reload("A".repeat(32))).rejects.toThrow("Invalid renderer recovery request");
    await expect(reload("a".repeat(32), 1)).rejects.toThrow("Invalid renderer recovery request");
    await reload("a".repeat(32));
    expect(sent).toEqual([["ostrel:renderer-recovery-reload", "a".repeat(32)]]);
  });
});

describe("events", () => {
  const target = { usedBytes: 1, budgetBytes: 2, ratio: 0.5 };
  it.each<[keyof BridgeMembers, string, unknown, unknown[] | null]>([
    [
      "onEngineState",
      "ostrel:engine-state",
      { status: "restarting", exitCode: 1.5, logTail: "", autoRestartExhausted: false, more: 1 },
      [{ status: "restarting" }],
    ],
    ["onEngineState", "ostrel:engine-state", { status: "gone" }, null],
    [
      "onMemoryPressure",
      "ostrel:memory-pressure",
      { level: "ok", engine: target, renderer: { ...target, budgetBytes: 0 } },
      [{ level: "ok", engine: target }],
    ],
    ["onMemoryPressure", "ostrel:memory-pressure", { level: "ok", engine: { ...target, budgetBytes: 0 } }, null],
    [
      "onUpdateBetaState",
      "ostrel:update-beta-state",
      undefined,
      [{ enabled: false, eligible: false, status: "unsupported" }],
    ],
    ["onUpdateOpenRequested", "ostrel:update-open", undefined, [{ check: false }]],
    ["onOpenSettingsRequested", "ostrel:open-settings", "x", []],
    ["onFileMenuAction", "ostrel:file-menu-action", "new-window", null],
    ["onFileMenuAction", "ostrel:file-menu-action", "logout", ["logout"]],
    ["onBrowserGuestHealth", "ostrel:browser-guest-health", { guestID: 0, state: "responsive" }, null],
    ["onWindowState", "ostrel:window-state", { maximized: true }, null],
    ["onKnowledgeChanged", "ostrel:knowledge-changed", undefined, [undefined]],
  ])("%s (case %$)", (member, channel, payload, expected) => {
    const callback = vi.fn();
    const stop = (bridge[member] as unknown as (callback: unknown) => () => void)(callback);
    tell(channel, payload);
    expect(callback.mock.calls).toEqual(expected ? [expected] : []);
    stop();
    stop();
    tell(channel, payload);
    expect(callback.mock.calls).toHaveLength(expected ? 1 : 0);
  });

  it("listens to functions only", () => {
    expect((bridge.onEngineState as unknown as (callback: unknown) => unknown)(1)).toBeTypeOf("function");
    expect(listeners.size).toBe(0);
    expect(() => (bridge.onLoginMaterialChanged as unknown as (callback: unknown) => unknown)(1)).toThrow(
      "Invalid login material listener",
    );
  });

  it.each<[string, () => unknown, boolean]>([
    ["true", () => true, true],
    ["a promise of true", async () => true, true],
    ["a text", () => "yes", false],
    ["a failure", () => Promise.reject(new Error()), false],
  ])("answers a session check with %s", async (_name, answer, active) => {
    bridge.onBrowserUseSessionCheck(answer as () => boolean);
    tell("ostrel:browser-use-session-check", { requestID: "r", sessionID: "a b" });
    tell("ostrel:browser-use-session-check", { requestID: "r", sessionID: "ses_1" });
    await expect.poll(() => sent).toHaveLength(1);
    expect(sent).toEqual([["ostrel:browser-use-session-check-result", { requestID: "r", active }]]);
  });
});

describe("a cloud task's stream", () => {
  const input = { directory: "/a", action: "trace-stream", taskID: "t" };
  it("hears its own frames until it is cancelled, once", async () => {
    reply = { ok: true, value: { subscribed: true } };
    const frames: unknown[] = [];
    const cancel = bridge.cloudTaskStream(input, (frame) => frames.push(frame));
    const id = sent[0]?.[2];
    expect(id).toMatch(/^cloud-\d+-1$/);
    tell("ostrel:cloud-task-stream-frame", "cloud-0-9", { event: "trace" });
    tell("ostrel:cloud-task-stream-frame", id, { event: "trace" });
    cancel();
    cancel();
    tell("ostrel:cloud-task-stream-frame", id, { event: "trace" });
    expect(frames).toEqual([{ event: "trace" }]);
    expect(sent.slice(1)).toEqual([["ostrel:cloud-task-stream-cancel", id]]);
  });

  it.each([
    [{ ok: false, code: "changed", message: "工作区已切换，请重新发送" }, "工作区已切换，请重新发送"],
    [new Error("IPC"), "无法订阅云端实时记录"],
  ])("ends with a word when it can't begin (case %$)", async (failure, message) => {
    reply = failure;
    const frames: unknown[] = [];
    bridge.cloudTaskStream(input, (frame) => frames.push(frame));
    await expect.poll(() => sent).toHaveLength(2);
    expect(frames).toEqual([{ event: "connection", connected: false, message }]);
  });
});
