import { describe, expect, it } from "vitest";
import { settle } from "../../test/clock";
import { testPage } from "../../test/page";
import { testStorage } from "../../test/storage";
import type { PageClaims } from "./pageClaims";
import type { DatabaseTable } from "./pageDatabase";
import {
  countQueuedWork,
  createSendQueueStore,
  hasQueueFailure,
  SEND_QUEUE_STORAGE_KEY as KEY,
  queuedEntryLabelKey,
  type SendQueueStore,
} from "./sendQueue";
import { RESTART_UNCONFIRMED_ERROR } from "./sendQueueDocument";

const DIRECTORY = "/work";
const SESSION = "ses_1";

function enqueue(queue: SendQueueStore, text = "hello", sessionID = SESSION) {
  return queue.enqueue({ directory: DIRECTORY, sessionID, text, request: { parts: [{ type: "text", text }] } });
}

function states(queue: SendQueueStore) {
  return queue.getSnapshot().map((entry) => `${entry.text} ${entry.state}`);
}

/** Several pages of one browser: a name is free again once its page has ended. */
function browserClaims() {
  const held = new Map<string, string>();
  const waiting: (() => void)[] = [];
  const nextEnd = () => new Promise<void>((resolve) => waiting.push(resolve));
  return {
    open(page: string): PageClaims {
      const claims: PageClaims = {
        async claim(name, waitMs) {
          if (held.has(name) && waitMs !== undefined) await nextEnd();
          if (held.has(name)) return undefined;
          held.set(name, page);
          return () => held.delete(name);
        },
        async inherit(name) {
          while (held.has(name)) await nextEnd();
          return claims.claim(name);
        },
      };
      return claims;
    },
    end(page: string) {
      for (const [name, holder] of [...held]) if (holder === page) held.delete(name);
      for (const wake of waiting.splice(0)) wake();
    },
  };
}

function testTable(): DatabaseTable {
  const content = new Map<string, unknown>();
  return {
    read: async (key) => content.get(key),
    write: async (key, value) => void content.set(key, structuredClone(value)),
    remove: async (key) => void content.delete(key),
    keys: async () => [...content.keys()],
  };
}

describe("a page that ended", () => {
  it("brings back what was waiting, and marks what was being sent", () => {
    const storage = testStorage();
    const before = createSendQueueStore({ storage });
    const sent = enqueue(before, "sent");
    enqueue(before, "waiting");
    const sending = before.markSending(sent.id, 1000);

    const after = createSendQueueStore({ storage });
    expect(states(after)).toEqual(["sent failed", "waiting queued"]);
    const [recovered] = after.getSnapshot();
    expect(recovered).toMatchObject({
      messageID: sending?.messageID,
      recoveredAfterRestart: true,
      error: RESTART_UNCONFIRMED_ERROR,
    });
    // Written at once: a second crash must not find it as "sending" without a mark.
    expect(JSON.parse(storage.content[KEY] ?? "").items[0].recoveredAfterRestart).toBe(true);

    after.markRecoveryChecked(sent.id);
    after.retry(sent.id);
    expect(after.getSnapshot()[0]).toMatchObject({ state: "queued", retryGeneration: 1, messageID: undefined });
    expect(after.getSnapshot()[0]?.request).not.toHaveProperty("messageID");
  });

  it("loses a damaged entry alone", () => {
    const damaged = [
      { ...valid(), id: "b", state: "done" },
      { ...valid(), id: "c", state: "sending" },
      { ...valid(), id: "d", knowledge: { projectId: "x" } },
      null,
    ];
    const storage = testStorage({ [KEY]: { version: 1, items: [damaged[0], valid(), ...damaged] } });
    expect(createSendQueueStore({ storage }).getSnapshot()).toEqual([valid()]);
    for (const stored of ["{", { version: 2, items: [valid()] }]) {
      expect(createSendQueueStore({ storage: testStorage({ [KEY]: stored }) }).getSnapshot()).toEqual([]);
    }
  });

  it("leaves a stopped queue stopped", () => {
    const storage = testStorage();
    const before = createSendQueueStore({ storage });
    enqueue(before);
    enqueue(before, "other", "ses_2");
    before.pauseSession(DIRECTORY, SESSION);
    const release = before.pauseForOperation(DIRECTORY, "ses_2");
    release();

    const after = createSendQueueStore({ storage });
    expect([SESSION, "ses_2"].map((id) => after.isSessionPaused(DIRECTORY, id))).toEqual([true, false]);
    after.resumeSession(DIRECTORY, SESSION);
    expect(createSendQueueStore({ storage }).isSessionPaused(DIRECTORY, SESSION)).toBe(false);
  });

  it("keeps what is too large for the storage apart, and says so when that is lost", async () => {
    const storage = testStorage();
    const browser = browserClaims();
    const heavyRequests = testTable();
    const open = async (page: string) => {
      const queue = createSendQueueStore({ storage, heavyRequests, claims: browser.open(page) });
      await settle();
      return queue;
    };
    const before = await open("before");
    const picture = { type: "file" as const, mime: "image/png", url: `data:image/png;base64,${"A".repeat(100_000)}` };
    const request = { parts: [picture, { type: "text" as const, text: "look" }] };
    const { id } = before.enqueue({ directory: DIRECTORY, sessionID: SESSION, text: "look", request });
    before.enqueue({ directory: DIRECTORY, sessionID: SESSION, text: "look again", request });
    expect(storage.content[KEY]?.length).toBeLessThan(2_000);
    browser.end("before");

    const after = await open("after");
    expect(after.getSnapshot().map((entry) => entry.request)).toEqual([request, request]);
    after.complete(id);
    await settle();
    expect(await heavyRequests.keys()).toEqual([after.getSnapshot()[0]?.id]);
    browser.end("after");

    await heavyRequests.remove(after.getSnapshot()[0]?.id ?? "");
    const last = await open("last");
    expect(last.getSnapshot()).toMatchObject([
      { text: "look again", state: "failed", error: expect.stringContaining("附件") },
    ]);
  });

  function valid() {
    return {
      id: "a",
      directory: "/w",
      sessionID: "ses_1",
      text: "",
      request: { parts: [] },
      createdAt: 1,
      state: "queued",
    };
  }
});

describe("storage that is full", () => {
  function fullStorage(maxLength: { value: number }) {
    const storage = testStorage();
    const setItem = (key: string, value: string) => {
      if (value.length > maxLength.value) throw new DOMException("full", "QuotaExceededError");
      storage.setItem(key, value);
    };
    return { ...storage, setItem, content: () => storage.content };
  }

  it("never leaves an outdated queue behind, which would be sent again", () => {
    const limit = { value: 5000 };
    const storage = fullStorage(limit);
    const queue = createSendQueueStore({ storage });
    const { id } = enqueue(queue);
    limit.value = 0;
    queue.markSending(id);
    expect(storage.content()).toEqual({});
    expect(states(queue)).toEqual(["hello sending"]);
  });

  it("keeps the light entries when a heavy one doesn't fit", () => {
    const storage = fullStorage({ value: 5000 });
    const queue = createSendQueueStore({ storage });
    for (const text of ["light", "x".repeat(9000), "also light"]) enqueue(queue, text);
    expect(queue.getSnapshot()).toHaveLength(3);
    expect(states(createSendQueueStore({ storage }))).toEqual(["light queued", "also light queued"]);
  });
});

describe("two windows", () => {
  it("keep their entries apart: none is lost, none is sent by both", async () => {
    const storage = testStorage();
    const browser = browserClaims();
    const one = createSendQueueStore({ storage, claims: browser.open("one") });
    await settle();
    enqueue(one, "from one");
    const two = createSendQueueStore({ storage, claims: browser.open("two") });
    await settle();
    expect(states(two)).toEqual([]);
    enqueue(two, "from two");
    enqueue(one, "one again");

    browser.end("one");
    browser.end("two");
    const next = createSendQueueStore({ storage, claims: browser.open("next") });
    const other = createSendQueueStore({ storage, claims: browser.open("other") });
    await settle();
    const all = [...states(next), ...states(other)].sort();
    expect(all).toEqual(["from one queued", "from two queued", "one again queued"]);
    for (const queue of [next, other]) queue.reset();
    expect(storage.content).toEqual({});
  });

  it("lose nothing when one is closed: the other goes on with what waits there", async () => {
    const { storage, writeElsewhere } = testPage();
    const browser = browserClaims();
    const one = createSendQueueStore({ storage, claims: browser.open("one") });
    const two = createSendQueueStore({ storage, claims: browser.open("two") });
    await settle();
    enqueue(two, "from two");
    const [key = "", document] = Object.entries(storage.content)[0] ?? [];
    writeElsewhere(key, document);
    await settle();
    expect(states(one)).toEqual([]);
    browser.end("two");
    await settle();
    expect(states(one)).toEqual(["from two queued"]);
  });

  it("both stop when one is told to, until it turns out that nothing has been stopped", async () => {
    const { storage, writeElsewhere } = testPage();
    const browser = browserClaims();
    const [one, two] = ["one", "two"].map((page) => createSendQueueStore({ storage, claims: browser.open(page) }));
    if (!one || !two) throw new Error("Two windows");
    await settle();
    enqueue(one);
    const tell = () => {
      const [key = "", value] = Object.entries(storage.content).find(([name]) => name.includes("Pause")) ?? [];
      writeElsewhere(key, value);
    };
    const release = two.pauseForOperation(DIRECTORY, SESSION);
    tell();
    expect(one.isSessionPaused(DIRECTORY, SESSION)).toBe(true);
    two.pauseForOperation(DIRECTORY, SESSION)();
    tell();
    expect(one.isSessionPaused(DIRECTORY, SESSION)).toBe(true);
    release();
    tell();
    expect(one.isSessionPaused(DIRECTORY, SESSION)).toBe(false);
  });

  it("lets a reloaded page find its queue although its predecessor ends late", async () => {
    const storage = testStorage();
    const browser = browserClaims();
    const before = createSendQueueStore({ storage, claims: browser.open("before") });
    await settle();
    before.markSending(enqueue(before, "interrupted").id);
    const after = createSendQueueStore({ storage, claims: browser.open("after") });
    await settle();
    enqueue(after, "new");
    browser.end("before");
    await settle();
    expect(states(after)).toEqual(["interrupted failed", "new queued"]);
  });

  it("stores what is queued before its document is claimed", async () => {
    const storage = testStorage();
    const queue = createSendQueueStore({ storage, claims: browserClaims().open("one") });
    enqueue(queue, "early");
    await settle();
    expect(storage.content[KEY]).toContain("early");
  });

  it("still stores the queue where the browser refuses claims", async () => {
    const storage = testStorage();
    const refuse = async () => undefined;
    const queue = createSendQueueStore({ storage, claims: { claim: refuse, inherit: refuse } });
    await settle();
    enqueue(queue);
    expect(createSendQueueStore({ storage }).getSnapshot()).toHaveLength(1);
  });
});

describe("an attempt", () => {
  it("isn't harmed by the late result of an earlier one", () => {
    const queue = createSendQueueStore();
    const { id } = enqueue(queue);
    const first = queue.markSending(id);
    queue.markFailed(id, new Error("offline"), first?.messageID);
    expect(queue.getSnapshot()[0]?.error).toBe("offline");
    queue.retry(id);
    const second = queue.markSending(id);
    expect(second?.messageID).not.toBe(first?.messageID);
    queue.markFailed(id, "late", first?.messageID);
    queue.markDeliveryUnknown(id, first?.messageID ?? "");
    expect(states(queue)).toEqual(["hello sending"]);
    expect(queue.markSending(id)).toBeUndefined();
  });

  it("whose delivery is unknown can be neither removed nor retried", () => {
    const queue = createSendQueueStore();
    const { id } = enqueue(queue);
    queue.markDeliveryUnknown(id, queue.markSending(id)?.messageID ?? "");
    const { version } = queue;
    queue.remove(id);
    queue.retry(id);
    expect([queue.version, states(queue)]).toEqual([version, ["hello failed"]]);
    expect([countQueuedWork(queue.getSnapshot()), hasQueueFailure(queue.getSnapshot())]).toEqual([1, true]);
    expect(queuedEntryLabelKey("queued", queue.getSnapshot()[0])).toBe("composer.queueConfirming");
    queue.removeSession(DIRECTORY, SESSION);
    expect(queue.getSnapshot()).toEqual([]);
  });

  it("keeps a copy of its own of the request", () => {
    const queue = createSendQueueStore();
    const request = { parts: [{ type: "text" as const, text: "before" }], messageID: "msg_old" };
    const entry = queue.enqueue({ directory: DIRECTORY, sessionID: SESSION, text: "", request });
    request.parts[0] = { type: "text", text: "after" };
    expect(entry.request).toEqual({ parts: [{ type: "text", text: "before" }] });
  });
});

describe("a paused session", () => {
  it("needs an entry, and ends with its last one", () => {
    const queue = createSendQueueStore();
    queue.pauseSession(DIRECTORY, SESSION);
    expect(queue.isSessionPaused(DIRECTORY, SESSION)).toBe(false);
    const { id } = enqueue(queue);
    enqueue(queue, "other", "ses_2");
    queue.pauseSession(DIRECTORY, SESSION);
    expect(queue.isSessionPaused(DIRECTORY, SESSION)).toBe(true);
    expect(queue.isSessionPaused(DIRECTORY, "ses_2")).toBe(false);
    queue.complete(id);
    expect(queue.isSessionPaused(DIRECTORY, SESSION)).toBe(false);
  });

  it.each(["still paused", "resumed meanwhile"])("isn't released by the end of an earlier pause: %s", (state) => {
    const queue = createSendQueueStore();
    enqueue(queue);
    const release = queue.pauseForOperation(DIRECTORY, SESSION);
    if (state !== "still paused") queue.resumeSession(DIRECTORY, SESSION);
    queue.pauseSession(DIRECTORY, SESSION);
    release();
    expect(queue.isSessionPaused(DIRECTORY, SESSION)).toBe(true);
  });

  it("goes on with its head: a failed one is queued again, an armed one set free", () => {
    const queue = createSendQueueStore();
    const { id } = enqueue(queue);
    queue.arm(id, 10, "msg_parent");
    queue.arm(id, 20, "msg_other");
    expect(queue.getSnapshot()[0]).toMatchObject({ releaseAfter: 10, releaseAfterParentID: "msg_parent" });
    queue.pauseSession(DIRECTORY, SESSION);
    queue.resumeSession(DIRECTORY, SESSION);
    expect(queue.getSnapshot()[0]?.releaseAfter).toBeUndefined();
    queue.markFailed(id, "");
    expect(queue.getSnapshot()[0]?.error).toBe("发送失败");
    queue.pauseSession(DIRECTORY, SESSION);
    queue.resumeSession(DIRECTORY, SESSION);
    expect(queue.getSnapshot()[0]).toMatchObject({ state: "queued", retryGeneration: 1 });
  });

  it("doesn't send again what may have arrived before a restart", () => {
    const storage = testStorage();
    const before = createSendQueueStore({ storage });
    before.markSending(enqueue(before).id);
    const queue = createSendQueueStore({ storage });
    queue.pauseSession(DIRECTORY, SESSION);
    queue.resumeSession(DIRECTORY, SESSION);
    expect(queue.isSessionPaused(DIRECTORY, SESSION)).toBe(false);
    expect(queue.getSnapshot()[0]).toMatchObject({ state: "failed", recoveredAfterRestart: true });
  });
});

it("tells of an entry before it stands in the queue", () => {
  const heard: unknown[] = [];
  const queue: SendQueueStore = createSendQueueStore({
    onEnqueue: (directory, sessionID) => heard.push([directory, sessionID, queue.getSnapshot().length]),
  });
  enqueue(queue);
  expect(heard).toEqual([[DIRECTORY, SESSION, 0]]);
});
