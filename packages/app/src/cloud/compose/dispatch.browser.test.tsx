/*
 * Runs the real composer with the cloud control in a browser, against a test cloud whose replies a
 * test can replace by action name. `open` mounts it and waits until the task store and the event
 * stream are up; `chooseCloud` and `send` then act as a user would. The tests check what the cloud
 * was asked, what the draft and queue hold afterwards, and which target the composer is left on.
 */
import type { OstrelBridge } from "@ostrel/protocol/bridge";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { testCloud } from "../../../test/cloudService";
import { showWithCloud } from "../../../test/cloudView";
import { DIRECTORY, prompt, SESSION } from "../../../test/thread";
import { Composer } from "../../composer/Composer";
import type { ComposerCloud } from "../../composer/composerProps";
import { captureComposerSnapshot, setDraftAttachments } from "../../composer/drafts/composerDraft";
import { readComposerRunTarget, setComposerRunTarget } from "../../composer/queue/continuations";
import { sendQueue } from "../../state/sendQueue";
import { CloudDispatchControl } from "./CloudDispatchControl";
import { submitCloudIntentDirect } from "./submit";

const MODEL = { id: "m", capabilities: { output: { text: true } } };
const MANUAL = { active: false, optIn: true, trust: false, trustOptIn: false };
const PROVIDERS = { connected: ["p"], default: { p: "m" }, all: [{ id: "p", models: { m: MODEL } }] };

beforeEach(() => page.viewport(900, 700));
// Drafts and run targets are kept outside the component, by directory and session, so they would
// leak into the next test. The empty session ID is reset too, because the repository test composes
// under it.
afterEach(() => {
  vi.unstubAllGlobals();
  setDraftAttachments(DIRECTORY, SESSION, []);
  for (const sessionID of ["", SESSION]) setComposerRunTarget(DIRECTORY, sessionID, "local");
});

const id = (name: string) => page.getByTestId(name);
const sendButton = page.getByRole("button", { name: "发送到云端" });
const draft = () => captureComposerSnapshot(DIRECTORY, SESSION).text;

/**
 * `vcs` decides whether the folder counts as a git workspace: the default names a branch, while
 * the repository test passes an empty object and so reaches the picker.
 */
async function open(cloud: ReturnType<typeof testCloud>, sessionID = SESSION, vcs: object = { branch: "main" }) {
  const way: ComposerCloud = {
    Control: CloudDispatchControl,
    // Passes the test's services but leaves the queue at its default, the same `sendQueue` that
    // the hand-off test watches.
    submit: (intent) => submitCloudIntentDirect(intent, cloud.services),
  };
  const view = await showWithCloud(cloud, <Composer sessionID={sessionID} cloud={way} />, {
    entries: [prompt("Earlier")],
    answers: [
      { get: "/provider", reply: PROVIDERS },
      { get: "/vcs", reply: vcs },
      { get: "/session/*/auto-mode", reply: MANUAL },
    ],
  });
  // A choice made before the status has arrived would find none and open the connection dialog
  // instead of switching to the cloud.
  await expect.poll(() => cloud.services.store.getSnapshot().loaded).toBe(true);
  await expect.poll(() => view.runtime.sseState.get().state).toBe("connected");
  return view;
}

async function chooseCloud() {
  await id("composer-cloud-dispatch").click();
  await id("cloud-target-cloud").click();
}

async function send(text: string) {
  // The button takes this name once the composer targets the cloud. Pressing Enter earlier could
  // send the prompt to the local agent.
  await expect.element(sendButton).toBeInTheDocument();
  await id("composer-input").click();
  await userEvent.keyboard(`${text}{Enter}`);
}

test("a conversation is handed off with its queue held; a refusal gives the draft back", async () => {
  const cloud = testCloud();
  const paused: boolean[] = [];
  cloud.replies["engine-submit"] = () => {
    // `push` returns the new length, so the first submission gets 1 and is refused, and the second
    // goes through. Both record whether the queue was held at that moment.
    if (paused.push(sendQueue.isSessionPaused(DIRECTORY, SESSION)) === 1) throw new Error("No room");
  };
  const { sent } = await open(cloud);
  // This prompt stands in the queue during both submissions, where a missing pause could let it
  // start.
  const queued = sendQueue.enqueue({ directory: DIRECTORY, sessionID: SESSION, text: "Next", request: { parts: [] } });
  await chooseCloud();
  await send("Fix the gauge");
  await expect.element(page.getByText("No room")).toBeInTheDocument();
  expect(draft()).toBe("Fix the gauge");

  await sendButton.click();
  await expect.poll(() => sent("ostrel:open-cloud-task")).toEqual([{ directory: DIRECTORY, taskID: "new0" }]);
  expect(cloud.asked("engine-submit").at(-1)).toMatchObject({
    directory: DIRECTORY,
    sessionID: SESSION,
    objective: "Fix the gauge",
    model: { providerID: "p", modelID: "m" },
  });
  // Held during the refused and the accepted submission, and released once the second has ended.
  expect([...paused, sendQueue.isSessionPaused(DIRECTORY, SESSION)]).toEqual([true, true, false]);
  expect(cloud.services.store.getSnapshot().tasks).toMatchObject([{ id: "new0", sourceSessionID: SESSION }]);
  // The sent text has left the draft, and the queued prompt is still there: the hand-off neither
  // sent nor dropped it.
  expect([draft(), sendQueue.getSnapshot()]).toEqual(["", [queued]]);
});

test("a prompt waits for the account to be connected", async () => {
  const cloud = testCloud({ status: { paired: false, reachable: true } });
  // With the cloud already set as target, sending itself finds the account unconnected. That is
  // the path where the prompt is kept and goes out after connecting, without a second press.
  setComposerRunTarget(DIRECTORY, SESSION, "cloud");
  await open(cloud);
  await send("Later");
  await expect.element(id("cloud-connect-dialog")).toHaveTextContent("当前账号尚未连接云端服务");
  expect(draft()).toBe("Later");
  await id("cloud-connect-submit").click();
  await expect.poll(() => cloud.asked("engine-submit")).toMatchObject([{ objective: "Later" }]);
});

test("two quick presses make one task", async () => {
  const cloud = testCloud();
  setComposerRunTarget(DIRECTORY, SESSION, "cloud");
  const { sent } = await open(cloud);
  const waiting: ((reply: object) => void)[] = [];
  // Holds back the answer about the account's room, so that both presses are under way at the same
  // time. Answered at once, the first could finish before the second began and the test would
  // prove nothing.
  cloud.replies["me"] = () => new Promise((resolve) => waiting.push(resolve));
  // `send` adds an Enter of its own, which makes two.
  await send("Once{Enter}");
  await expect.poll(() => waiting.length).toBeGreaterThan(1);
  for (const answer of waiting) answer({});
  await expect.poll(() => sent("ostrel:open-cloud-task")).not.toEqual([]);
  expect(cloud.asked("engine-submit")).toHaveLength(1);
});

test("a folder of repositories asks which one goes along; without one the task goes through the host", async () => {
  // "tidewatch" comes second here but is named in the prompt, so it scores 120 + 90 + 2 + 25 = 237
  // against 2 for "web" and is preselected.
  const repositories = ["web", "tidewatch"].map((name) => ({ name, directory: `/work/${name}`, relativePath: name }));
  vi.stubGlobal("ostrel", {
    listChildGitRepos: async () => ({ ok: true, repositories }),
    // Its presence makes `hasCloudBridge` true. Without it, a task with no repository would be
    // submitted through the engine and no "create" would be asked.
    cloudTaskOperation: async () => ({ ok: true, value: {} }),
  } satisfies OstrelBridge);
  const cloud = testCloud();
  await open(cloud, "", {});
  await chooseCloud();
  await send("Mend tidewatch");
  await expect.element(page.getByRole("radio", { name: /tidewatch.*推荐/ })).toBeChecked();
  await id("cloud-repo-standalone").click();
  await id("cloud-repo-submit").click();
  await expect.poll(() => cloud.asked("create")).toMatchObject([{ body: { title: "Mend tidewatch", agent: "build" } }]);
  // A task sent from a conversation that has no ID yet puts the target back, so the next new
  // prompt starts on this computer.
  await expect.poll(() => readComposerRunTarget(DIRECTORY, "")).toBe("local");
});

// The last column is the target left behind: a full queue keeps the cloud chosen, a blocked draft
// falls back to local. The queue is full in both rows, which also shows that the attachment notice
// wins.
test.each([
  ["a full queue", [], "你有 3 个任务在排队", "cloud"],
  ["an attachment", [{ id: "1", name: "a.txt", mime: "text/plain", url: "file:///a.txt" }], "暂不支持附件", "local"],
])("%s is explained", async (_, attachments, notice, target) => {
  const cloud = testCloud();
  cloud.replies["me"] = () => ({ slots: { running: 5, limit: 5, queued: 3, queueLimit: 3 } });
  setDraftAttachments(DIRECTORY, SESSION, attachments);
  await open(cloud);
  await chooseCloud();
  await expect.element(id("cloud-target-error")).toHaveTextContent(notice);
  expect(readComposerRunTarget(DIRECTORY, SESSION)).toBe(target);
});
