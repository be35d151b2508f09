import { readFileSync } from "node:fs";
import path from "node:path";
import { asPlainRecord } from "@ostrel/protocol/records";
import type { Sender } from "@ostrel/shell/port";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { fakePage, freshFolder } from "../../test/fake-shell";
import { hostEvents } from "../ipc/host-events";
import type { PageRequest } from "../ipc/router";
import { inTurnOf } from "../util/paths";
import type { KnowledgeCliBridge } from "./knowledge-cli";
import { KnowledgeError } from "./knowledge-error";
import { createKnowledgeHandlers } from "./knowledge-handlers";
import { createKnowledgeWiring } from "./knowledge-wiring";

const ENDPOINT = "https://nexil.invalid";
const ACTOR = { id: "user-1", username: "robin" };
const PROJECT = { id: `prj_${"1".repeat(36)}`, name: "Handbook", role: "editor" };
const CONFIGURED = { credential: { state: "configured", stored: true }, target: { endpoint: ENDPOINT } };

let folder: ReturnType<typeof freshFolder>;
beforeEach(() => {
  folder = freshFolder();
});
afterEach(() => folder[Symbol.dispose]());

/** The whole host side over a made-up command line. */
function setUp(answers: Partial<KnowledgeCliBridge> = {}) {
  const calls: string[] = [];
  const sent: unknown[] = [];
  const events = hostEvents();
  const bridge: KnowledgeCliBridge = {
    async credential(action) {
      calls.push(action);
      return action === "save" ? { ...CONFIGURED, saved: true, verification: { actor: ACTOR } } : CONFIGURED;
    },
    projects: async () => ({ endpoint: ENDPOINT, actor: ACTOR, projects: [PROJECT] }),
    projectAccess: async () => ({}),
    workspaceStatus: async () => ({ connection: "none" }),
    browse: async (request) => ({ documents: [request] }),
    publication: async () => ({}),
    connect: async (projectId, { directory }) => ({ connected: true, projectId, workspace: directory }),
    assertCancellationConfirmed() {},
    async dispose() {
      calls.push("dispose");
    },
    emergencyStopSync() {},
    ...answers,
  };
  const wiring = createKnowledgeWiring({
    trust: { broadcast: (_channel, change) => void sent.push(change) },
    events,
    dataFolder: path.join(folder.path, "data"),
    env: {},
    getLaunch: async () => ({ kind: "bundled", cmd: "/orvane", args: [], cwd: "/" }),
    createCli: () => bridge,
  });
  const page = fakePage("file:///index.html");
  const workspace = { directory: folder.path };
  const handlers = createKnowledgeHandlers({
    wiring,
    trust: {
      getTrustedMainRendererWindow({ current, window }) {
        if (!current || !window) throw new Error("IPC requires the owning Ostrel main frame");
        return window;
      },
    },
    bindings: { dirForEvent: () => workspace.directory },
  });
  const window = { page, alive: true } as unknown as PageRequest["window"];
  const sender: Sender = { page, window, url: page.url, mainFrame: true, current: true };
  const request: PageRequest = { sender, window };
  return {
    wiring,
    calls,
    sent,
    events,
    workspace,
    pageId: page.id,
    knowledge: (action: string, fields: object = {}) =>
      handlers.windowHandlers.knowledge(request, { action, ...fields }),
    credential: (input: unknown) => handlers.mainFrameHandlers.knowledgeCredential(request, input),
    cancelCredential: (requestID: string) =>
      handlers.mainFrameHandlers.knowledgeCredentialCancel(request, { requestID }),
    projects: (expectedDirectory: string) =>
      handlers.mainFrameHandlers.knowledgeProjects(request, { expectedDirectory }),
    cancel: () => handlers.windowHandlers.cancelKnowledge(request),
  };
}

const failed = (code: string) => ({ ok: false, error: { code } });

describe("the send path", () => {
  it("needs neither an engine nor an account", async () => {
    const { knowledge, calls, workspace } = setUp();
    const target = { sessionID: "ses_1", expectedDirectory: workspace.directory };
    expect(await knowledge("session-status", target)).toEqual({
      ok: true,
      value: { version: 1, sessionID: "ses_1", mode: "off", generation: 0, binding: null },
    });
    expect(await knowledge("prepare-context", target)).toEqual({ ok: true, value: {} });
    expect(calls).toEqual([]);
  });

  it("checks prompts that are sent right after each other", async () => {
    const { knowledge } = setUp();
    const check = () => knowledge("session-status", { sessionID: "ses_1" });
    expect(await Promise.all([check(), check()])).toMatchObject([{ ok: true }, { ok: true }]);
  });

  it("doesn't wait for a look at a drive that has gone", async () => {
    const { knowledge, workspace } = setUp();
    void inTurnOf(workspace.directory, () => new Promise(() => {}));
    expect(await knowledge("session-status", { sessionID: "ses_1" })).toMatchObject({ ok: true });
  });

  it("names what is wrong with the workspace", async () => {
    const { knowledge, workspace } = setUp();
    const target = { sessionID: "ses_1", expectedDirectory: "/elsewhere" };
    expect(await knowledge("session-status", target)).toMatchObject({ code: "workspace_changed" });
    workspace.directory = path.join(folder.path, "gone");
    expect(await knowledge("session-status", { sessionID: "ses_1" })).toMatchObject({
      code: "workspace_missing",
      workspace: { code: "workspace_missing", directory: workspace.directory },
    });
  });

  it.each([
    [
      "goes on while the page opens another conversation",
      false,
      { ok: true, value: { mode: "session", generation: 1 } },
    ],
    ["ends with the page", true, { ok: false, code: "cancelled" }],
  ])("%s", async (_, replaced, reply) => {
    const { knowledge, events, pageId } = setUp({
      projectAccess: async () => events.emit("pageReleased", { pageId, replaced }),
    });
    await knowledge("project-list", { expectedAccountVersion: 0 });
    const account = { expectedAccountVersion: 0, expectedEndpoint: ENDPOINT, expectedActorID: ACTOR.id };
    const link = { sessionID: "ses_1", projectId: PROJECT.id, generation: 0, ...account };
    expect(await knowledge("session-link", link)).toMatchObject(reply);
  });

  it("prepares a chosen project for the account it was chosen with, and for no other", async () => {
    const { knowledge, credential } = setUp();
    await knowledge("project-list", { expectedAccountVersion: 0 });
    const selection = {
      projectId: PROJECT.id,
      endpoint: ENDPOINT,
      actorID: ACTOR.id,
      accountVersion: 0,
      generation: 0,
    };
    const ask = () =>
      knowledge("prepare-context", {
        sessionID: "ses_1",
        selection,
        references: [PROJECT.id],
        publishProjectId: null,
        projectDetails: [{ projectId: PROJECT.id, name: "Handbook" }],
      });
    const reply = await ask();
    const system = reply.ok ? String(asPlainRecord(reply.value)?.["system"]) : "";
    expect(system).toContain(`- ${PROJECT.id}, "Handbook"`);
    expect(system).toContain("do not publish");
    await credential({ action: "save", token: "secret" });
    expect(await ask()).toMatchObject({ code: "conflict" });
  });
});

describe("the account", () => {
  it("is known after a token was saved, and remembered by the next run without the token", async () => {
    const { credential, knowledge, sent } = setUp();
    expect(await credential({ action: "save", token: "secret" })).toMatchObject({ ok: true, result: { saved: true } });
    const summary = await knowledge("account-summary");
    expect(summary).toMatchObject({
      value: { configuration: "saved", runtimeApply: "ready", accountVersion: 1, profile: { actor: ACTOR } },
    });
    expect(sent).toEqual([{ kind: "configuration" }, { kind: "account" }]);
    expect(await setUp().knowledge("account-summary")).toEqual(summary);
    expect(readFileSync(path.join(folder.path, "data", "knowledge", "knowledge.v1.json"), "utf8")).not.toContain(
      "secret",
    );
  });

  it("stays known, with the conversations linked to it, when another token is refused, and goes with its own", async () => {
    let refusal: KnowledgeError | undefined;
    const { credential, knowledge } = setUp({
      async credential(action) {
        if (refusal) throw refusal;
        return action === "save" ? { ...CONFIGURED, verification: { actor: ACTOR } } : CONFIGURED;
      },
    });
    await credential({ action: "save", token: "secret" });
    const account = { expectedAccountVersion: 1, expectedEndpoint: ENDPOINT, expectedActorID: ACTOR.id };
    await knowledge("session-link", { sessionID: "ses_1", projectId: PROJECT.id, generation: 0, ...account });
    refusal = new KnowledgeError("nexil_unauthorized", "");
    expect(await credential({ action: "save", token: "mistyped" })).toMatchObject(failed("nexil_unauthorized"));
    refusal = undefined;
    expect(await knowledge("account-summary")).toMatchObject({
      value: { accountVersion: 2, profile: { actor: ACTOR } },
    });
    const status = () => knowledge("session-status", { sessionID: "ses_1" });
    expect(await status()).toMatchObject({ value: { binding: { projectId: PROJECT.id, accountVersion: 2 } } });
    await credential({ action: "delete" });
    expect(await status()).toMatchObject({ value: { mode: "off", binding: null } });
    expect(await knowledge("account-summary")).not.toHaveProperty("value.profile");
  });

  it.each([
    ["credential_missing", "none"],
    ["credential_interaction_required", "authorization_required"],
    ["credential_store_unavailable", "storage_unavailable"],
  ])("%s reads as %s", async (code, configuration) => {
    const { knowledge } = setUp({ credential: () => Promise.reject(new KnowledgeError(code, "")) });
    expect(await knowledge("account-summary")).toMatchObject({ ok: true, value: { configuration } });
  });

  it("shows the last projects as remembered ones while the service can't be reached", async () => {
    let isOffline = false;
    const { knowledge } = setUp({
      async projects() {
        if (isOffline) throw new KnowledgeError("nexil_unreachable", "");
        return { endpoint: ENDPOINT, actor: ACTOR, projects: [PROJECT] };
      },
    });
    const list = () => knowledge("project-list", { expectedAccountVersion: 0 });
    expect(await list()).not.toHaveProperty("value.cached");
    isOffline = true;
    expect(await list()).toMatchObject({ value: { cached: true, projects: [PROJECT] } });
    expect(await knowledge("account-check", { expectedAccountVersion: 0 })).toMatchObject({
      code: "nexil_unreachable",
    });
  });
});

describe("requests", () => {
  it("of one kind exclude each other, and are cancelled without touching prompts", async () => {
    const { knowledge, cancel } = setUp({
      projects: ({ signal }) =>
        new Promise((_, reject) => {
          signal?.addEventListener("abort", () => reject(new KnowledgeError("cancelled", "")));
        }),
    });
    const first = knowledge("project-list", { expectedAccountVersion: 0 });
    // A view's check of a publication neither excludes other requests nor is excluded by them.
    expect(await knowledge("publication-status", { projectId: PROJECT.id })).toMatchObject({ code: "conflict" });
    expect(await knowledge("account-check", { expectedAccountVersion: 0 })).toMatchObject({ code: "busy" });
    expect(await knowledge("session-status", { sessionID: "ses_1" })).toMatchObject({ ok: true });
    cancel();
    expect(await first).toMatchObject({ code: "cancelled" });
  });

  it("are dropped when the workspace has changed meanwhile", async () => {
    const { knowledge, workspace } = setUp({
      async projects() {
        workspace.directory = "/other";
        return { endpoint: ENDPOINT, actor: ACTOR, projects: [] };
      },
    });
    expect(await knowledge("project-list", { expectedAccountVersion: 0 })).toMatchObject({ code: "cancelled" });
  });

  it.each([
    ["another action", { action: "forget" }],
    ["another field", { action: "status", extra: 1 }],
    ["a token for the status", { action: "status", token: "a" }],
    ["a token that is too long", { action: "save", token: "a".repeat(8193) }],
    ["an authorization that nobody could cancel", { action: "authorize" }],
    ["nothing", null],
  ])("about credentials refuse %s", async (_, input) => {
    const { credential, calls } = setUp();
    expect(await credential(input)).toEqual(failed("invalid_request"));
    expect(calls).toEqual([]);
  });

  it("name the workspace that the page thinks it is in", async () => {
    const { projects, workspace } = setUp();
    expect(await projects(workspace.directory)).toMatchObject({ ok: true });
    expect(await projects("/other")).toEqual(failed("invalid_request"));
    expect(await projects("relative")).toEqual(failed("request_failed"));
  });
});

describe("writes", () => {
  it("run one after another, reads after them, and a failed one fails alone", async () => {
    const order: string[] = [];
    const endings: (() => void)[] = [];
    const { credential } = setUp({
      async credential(action, { token }) {
        order.push(token ?? action);
        if (action === "status") return CONFIGURED;
        await new Promise<void>((resolve) => endings.push(resolve));
        if (token === "bad") throw new KnowledgeError("credential_invalid", "");
        return { saved: true };
      },
    });
    const bad = credential({ action: "save", token: "bad" });
    const status = credential({ action: "status" });
    const good = credential({ action: "save", token: "good" });
    await expect.poll(() => endings.length).toBe(1);
    expect(order).toEqual(["bad"]);
    endings[0]?.();
    expect(await bad).toEqual(failed("credential_invalid"));
    expect(await status).toMatchObject({ ok: true });
    await expect.poll(() => endings.length).toBe(2);
    endings[1]?.();
    expect(await good).toMatchObject({ ok: true });
  });

  it("aren't confirmed as cancelled while their process still runs", async () => {
    const { credential, cancelCredential } = setUp({
      assertCancellationConfirmed() {
        throw new KnowledgeError("credential_cancel_unconfirmed", "still running");
      },
      credential: (_action, _given, { signal }) =>
        new Promise((_, reject) => {
          signal?.addEventListener("abort", () => reject(new KnowledgeError("cancelled", "", { uncertain: true })));
        }),
    });
    const saving = credential({ action: "authorize", requestID: "one" });
    expect(await credential({ action: "authorize", requestID: "two" })).toEqual(failed("invalid_request"));
    await new Promise((resolve) => setImmediate(resolve));
    await expect(cancelCredential("one")).rejects.toThrow("still running");
    expect(await saving).toEqual({ ok: false, error: { code: "cancelled", uncertain: true } });
  });

  it("end with the host, and nothing starts afterwards", async () => {
    const { wiring, credential, calls } = setUp();
    await credential({ action: "status" });
    await wiring.stopKnowledgeCli();
    expect(calls).toEqual(["status", "dispose"]);
    expect(await credential({ action: "status" })).toEqual(failed("cancelled"));
    expect(wiring.hasKnowledgeCli()).toBe(false);
  });
});
