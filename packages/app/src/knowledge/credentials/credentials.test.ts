import type { KnowledgeCredentialReply, KnowledgeReplyCode } from "@ostrel/protocol/knowledge";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testStorage } from "../../../test/storage";
import { createDesktopKnowledgeApi } from "./credentialClient";
import { createKnowledgeCredentialController } from "./credentialController";
import { credentialFormModel } from "./credentialFormModel";
import { verifyKnowledgeToken } from "./verifyToken";

const ENDPOINT = "https://nexil.invalid";
const LEGACY = "ostrel.knowledgeNexil.token";
const never = () => new Promise<never>(() => {});

type Answer = KnowledgeCredentialReply | Promise<KnowledgeCredentialReply>;
const answer = (stored: boolean, more: object = {}): Answer => ({
  ok: true,
  result: {
    target: { endpoint: ENDPOINT, tokenEnv: "NEXIL_ACCESS_TOKEN" },
    credential: { source: stored ? "store" : "none", state: stored ? "configured" : "missing", stored },
    ...more,
  },
});
const refusal = (code: KnowledgeReplyCode): Answer => ({ ok: false, error: { code } });

/** A host that answers each action as the record says at that moment. */
function setUp(answers: Record<string, Answer>, storage = testStorage()) {
  const asked: string[] = [];
  const client = createDesktopKnowledgeApi({
    knowledgeCredential: async ({ action, token }) => {
      asked.push([action, token].join(" ").trim());
      return answers[action] ?? never();
    },
    knowledgeCredentialCancel: async () => void (await answers["cancel"]),
  });
  const parts = { client, storage, fixedEndpoint: ENDPOINT, fallbackLocalOnUnsupported: true };
  const controller = createKnowledgeCredentialController({ ...parts, requireSharedStorage: true });
  const form = () => {
    const { status, field, enabled } = credentialFormModel(controller.getSnapshot());
    const buttons = (["test", "save", "remove"] as const).filter((name) => enabled[name]);
    return [status.replace("settings.knowledge", ""), typeof field === "string" ? field : "text", ...buttons].join(" ");
  };
  return { controller, asked, form, storage };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each<[Answer, string]>([
  [answer(false), "State.missing input test"],
  [answer(true), "State.configured stored test remove"],
  [refusal("credential_interaction_required"), "AuthorizationRequired text"],
  [refusal("credential_store_unavailable"), "ReadUnavailable text test"],
  [refusal("unsupported"), "StatusUnavailable input"],
  [never(), "Loading.status text"],
])("the form after the first read (case %$)", async (status, expected) => {
  const { controller, form } = setUp({ status });
  void controller.resume();
  await vi.advanceTimersByTimeAsync(0);
  expect(form()).toBe(expected);
});

test.each<[string, Answer, boolean]>([
  ["isn't answered", never(), false],
  ["is left for another category", never(), true],
  ["is answered with something unreadable", { ok: true, result: {} }, false],
  ["is answered without a confirmation", answer(true), false],
])("a save that %s is neither done nor failed, and nothing is written until a read", async (_, save, isLeft) => {
  const { controller, asked, form, storage } = setUp({ status: answer(false), save });
  await controller.resume();
  controller.setToken("secret");
  void controller.save();
  expect(controller.getSnapshot().token).toBe("");
  if (isLeft) controller.suspend();
  await vi.advanceTimersByTimeAsync(35_000);
  expect(form()).toBe("TokenUncertain text");
  await controller.test();
  expect(asked).toEqual(["status", "save secret"]);

  const reopened = setUp({ status: answer(true) }, storage);
  expect(reopened.controller.getSnapshot().notice).toMatchObject({ uncertain: true });
  await reopened.controller.resume();
  expect(reopened.form()).toBe("State.configured stored test remove");
});

test("an authorization whose end the host doesn't confirm blocks all but a read", async () => {
  const { controller, asked, form } = setUp({ status: refusal("credential_interaction_required"), cancel: never() });
  await controller.resume();
  void controller.authorize();
  controller.cancelAuthorization();
  expect(form()).toBe("AuthorizationCancelling text");
  await vi.advanceTimersByTimeAsync(5_000);
  expect(form()).toBe("AuthorizationCancellationUnconfirmed text");
  await controller.authorize();
  await controller.refresh();
  expect(asked).toEqual(["status", "authorize", "status"]);
  expect(form()).toBe("AuthorizationRequired text");
});

test("a fresh status isn't read again, and one that was given up is", async () => {
  const { controller, asked, form } = setUp({ status: answer(true) });
  void controller.resume();
  controller.dispose();
  await controller.resume();
  expect(form()).toBe("State.configured stored test remove");
  for (const reads of [2, 3]) {
    controller.suspend();
    await vi.advanceTimersByTimeAsync(15_000);
    await controller.resume();
    expect(asked).toHaveLength(reads);
  }
});

test("the token of an earlier version moves into the secure store, and a copy that stays is told", async () => {
  const answers = { status: answer(false), save: answer(true, { saved: true }) };
  const { controller, asked, storage } = setUp(answers, testStorage({ [LEGACY]: "old" }));
  await controller.resume();
  storage.refuseWrites();
  await controller.importLocal();
  expect(asked).toContain("save old");
  expect(controller.getSnapshot()).toMatchObject({ localCleanupPending: true, notice: { code: "save" } });
  storage.refuseWrites(false);
  controller.clearLocalCopy();
  expect(storage.content).toEqual({});
});

test("without the engine's store a token is checked but never kept", async () => {
  const storage = testStorage();
  const controller = createKnowledgeCredentialController({
    storage,
    fixedEndpoint: ENDPOINT,
    verifyToken: (token, signal) => verifyKnowledgeToken({ verifyKnowledgeNexilToken: never }, token, signal),
  });
  await controller.resume();
  controller.setToken("secret");
  void controller.test();
  await vi.advanceTimersByTimeAsync(12_000);
  expect(controller.getSnapshot().notice).toMatchObject({ code: "nexil_timeout" });
  await controller.save();
  expect(controller.getSnapshot().notice).toMatchObject({ kind: "error" });
  expect(storage.content).toEqual({});
});
