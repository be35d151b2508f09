import type { SessionInfo } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { settle } from "../../../test/clock";
import { testRuntime, testSession } from "../../../test/runtime";
import { event } from "../../../test/sessionRecords";
import { createSessionCatalogLoader } from "../lists/catalogue";
import { getAttentionStore } from "./attentionStore";
import { mergeCatalogWithSummaries } from "./mergedCatalog";
import { getWorkspaceSessionSummaries, summarizeSessions } from "./summaries";

test("the conversation to resume is known once each project has answered or failed; a new read keeps it", async () => {
  const { runtime } = testRuntime();
  const reads: { answer: (sessions: SessionInfo[]) => void; fail: (error: Error) => void }[] = [];
  const loader = createSessionCatalogLoader(() => new Promise((answer, fail) => reads.push({ answer, fail })));
  const directories = ["/quick", "/slow", "/gone"];
  const resumed = async () => {
    await settle();
    const summaries = getWorkspaceSessionSummaries(runtime).getSnapshot(directories);
    return mergeCatalogWithSummaries(runtime, summaries, loader.getSnapshot(), loader.isLoaded, new Map()).resume?.id;
  };
  const worked = (directory: string, updated: number) =>
    testSession(`ses_${updated}`, { directory, time: { created: 1, updated } });

  expect(await resumed()).toBeUndefined();
  loader.activate();
  loader.setDirectories(directories);
  void loader.ensureLoaded();
  await settle();
  reads[0]?.answer([worked("/quick", 2)]);
  expect(await resumed()).toBeUndefined();
  reads[1]?.answer([worked("/slow", 3)]);
  expect(await resumed()).toBeUndefined();
  reads[2]?.fail(new Error("HTTP 500"));
  expect(await resumed()).toBe("ses_3");

  loader.invalidate();
  expect(await resumed()).toBe("ses_3");
  expect(reads).toHaveLength(5);
  loader.pause();
});

test("an event in a project that isn't open hides no unread answer there", () => {
  const { runtime } = testRuntime();
  const answered = { directory: "/b", sessionID: "ses_1", ready: true, retiredOutcomeIDs: [] };
  getAttentionStore(runtime)?.consume([{ ...answered, running: true }]);
  getAttentionStore(runtime)?.consume([{ ...answered, running: false, outcomeID: '["done","a1",[]]' }]);
  runtime.actions.dispatch(event("session.updated", { info: testSession("ses_2", { directory: "/b" }) }, "/b"));
  const { rows, tab } = summarizeSessions(runtime, runtime.store.get().instances["/b"], "/b");
  expect([rows.length, tab.state]).toEqual([1, "done"]);
});
