import { describe, expect, test } from "vitest";
import { testPage } from "../../../test/page";
import { saveWorkspaceKnowledgeBinding } from "../../state/knowledgeLink";
import type { KnowledgeSelection } from "../../state/knowledgeSelection";
import type { KnowledgeCall } from "./bridge";
import {
  buildPrepareContextRequest,
  KnowledgeDeliveryUnknownError,
  type KnowledgeSend,
  linkSessionKnowledgeSelection,
  parseKnowledgeContextAnswer,
  resolveBoundKnowledgeSelection,
  sendWithKnowledge,
} from "./gate";

const PROJECT = "prj_0123abcd-0123-0123-0123-0123456789ab";
const LINK = { endpoint: "https://k.example", actorID: "actor", projectId: PROJECT };
const SELECTION: KnowledgeSelection = {
  ...LINK,
  projectName: "Notes",
  generation: 3,
  accountVersion: 7,
  scope: "session",
};
const ACCOUNT = {
  configuration: "saved",
  accountVersion: 7,
  runtimeApply: "ready",
  profile: { endpoint: LINK.endpoint, actor: { id: "actor" } },
};
const OFF = { version: 1, sessionID: "s", mode: "off", generation: 3, binding: null };
const ON = { ...OFF, mode: "session", generation: 4, binding: { ...LINK, accountVersion: 7 } };

/** A knowledge service with an answer for each action. */
function createService(answers: Readonly<Record<string, unknown>>) {
  const asked: string[] = [];
  const call: KnowledgeCall = async ({ action }) => {
    asked.push(action);
    return answers[action];
  };
  return { asked, target: { directory: "/w", sessionID: "s", active: () => true, call } };
}

describe("a project chosen for the whole session", () => {
  test("is linked to it before the prompt is queued", async () => {
    const service = createService({ "account-summary": ACCOUNT, "session-status": OFF, "session-link": ON });
    const linked = await linkSessionKnowledgeSelection({ ...service.target, selection: SELECTION });
    expect(linked).toEqual({ ...SELECTION, scope: "once", generation: 4 });
  });

  test("isn't linked a second time", async () => {
    const service = createService({ "account-summary": ACCOUNT, "session-status": ON });
    const linked = await linkSessionKnowledgeSelection({ ...service.target, selection: SELECTION });
    expect([linked.generation, service.asked]).toEqual([4, ["account-summary", "session-status"]]);
  });

  test.each([
    ["of another account", { ...ACCOUNT, accountVersion: 8 }, true, "连接已变化"],
    ["in a service that isn't ready", { ...ACCOUNT, runtimeApply: "pending" }, true, "连接已变化"],
    ["after the workspace has changed", ACCOUNT, false, "发送目标已变化"],
  ])("%s isn't linked", async (_, account, isActive, message) => {
    const service = createService({ "account-summary": account, "session-status": OFF, "session-link": ON });
    const options = { ...service.target, active: () => isActive, selection: SELECTION };
    await expect(linkSessionKnowledgeSelection(options)).rejects.toThrow(message);
    expect(service.asked).not.toContain("session-link");
  });
});

describe("without a choice", () => {
  test("the session's project counts, then the workspace's, then none", async () => {
    testPage();
    const answers = { "account-summary": ACCOUNT, "session-status": OFF };
    expect(await resolveBoundKnowledgeSelection(createService(answers).target)).toBeUndefined();

    saveWorkspaceKnowledgeBinding("/w", { ...LINK, projectName: "Notes", maintain: true });
    const ofWorkspace = await resolveBoundKnowledgeSelection(createService(answers).target);
    expect(ofWorkspace).toMatchObject({ publishProjectId: PROJECT, workspaceMaintenance: true, generation: 3 });

    const ofSession = await resolveBoundKnowledgeSelection(createService({ "session-status": ON }).target);
    expect([ofSession?.generation, ofSession?.workspaceMaintenance]).toEqual([4, undefined]);
  });

  test("a link of another account stops the prompt", async () => {
    testPage();
    saveWorkspaceKnowledgeBinding("/w", { ...LINK, actorID: "other", projectName: "Notes", maintain: false });
    const { target } = createService({ "account-summary": ACCOUNT, "session-status": OFF });
    await expect(resolveBoundKnowledgeSelection(target)).rejects.toThrow("账号已变化");
  });
});

test("a link that was changed while the prompt waited stops it", () => {
  testPage();
  saveWorkspaceKnowledgeBinding("/w", { ...LINK, projectName: "Notes", maintain: true });
  const selection: KnowledgeSelection = { ...SELECTION, scope: "once", workspaceMaintenance: true };
  expect(buildPrepareContextRequest("/w", "s", selection)).toMatchObject({ selection: { generation: 3 } });
  saveWorkspaceKnowledgeBinding("/w");
  expect(() => buildPrepareContextRequest("/w", "s", selection)).toThrow("关联已变化");
});

describe("the send", () => {
  const run = async (options: Partial<KnowledgeSend>) => {
    const sent: (string | undefined)[] = [];
    await sendWithKnowledge({
      selection: { ...SELECTION, scope: "once" },
      messageID: "msg_1",
      active: () => true,
      prepare: async () => ({ system: "context" }),
      send: async (addition) => void sent.push(addition),
      ...options,
    });
    return sent;
  };
  const broken = () => Promise.reject(new Error("refused"));

  test("carries the context that the host has prepared", async () => {
    expect(await run({})).toEqual(["context"]);
    expect(await run({ selection: undefined, prepare: broken })).toEqual([undefined]);
    await expect(run({ prepare: async () => ({}) })).rejects.toThrow("未通过核对");
  });

  test("doesn't begin when it was cancelled while the context was prepared", async () => {
    const answers = [true, false];
    await expect(run({ active: () => answers.shift() ?? false })).rejects.toThrow("已取消");
  });

  test.each([
    ["accepted", undefined],
    ["missing", "refused"],
    ["unknown", new KnowledgeDeliveryUnknownError().message],
  ] as const)("that failed while the engine says %s", async (answer, message) => {
    const result = run({ send: broken, confirmDelivery: async () => answer });
    if (message === undefined) await result;
    else await expect(result).rejects.toThrow(message);
  });
});

test("a context that is too long, blank or no text is refused", () => {
  expect(parseKnowledgeContextAnswer({ system: "x" })).toEqual({ system: "x" });
  expect(parseKnowledgeContextAnswer({})).toEqual({});
  for (const answer of [undefined, { system: " " }, { system: "x".repeat(4_097) }, { system: "\0" }, { system: 1 }]) {
    expect(() => parseKnowledgeContextAnswer(answer)).toThrow("知识库");
  }
});
