import type { FileStatusEntry } from "@ostrel/protocol/engine";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { testGate } from "../../../test/engine";
import { createThreadWorld, DIRECTORY as directory, prompt, reply, type ThreadWorld, tool } from "../../../test/thread";
import { highlightDiffRows } from "../../activity/output/diffRows";
import { setLocale } from "../../i18n/translate";
import { refreshWorkspaceFileStatus } from "../../runtime/store/gitStatus";
import { getSessionTabState, markConversationStarted } from "../../state/viewMemory";
import { keepFocus } from "../../ui/keptFocus";
import { noteTyping, typedInto } from "../../ui/typing";
import { ContextPanel, type ContextPanelProps } from "./ContextPanel";
import type { PaneRequest, PreviewAttempt, WorkbenchPane } from "./requests";

vi.mock("../../activity/output/diffRows", { spy: true });

let world: ThreadWorld;
let place: HTMLElement;
let root: Root;
let status: FileStatusEntry[];
/** What the engine says about a file's changes. */
let added: string;
let attempt: PreviewAttempt;

const entry = (path: string, fields: Partial<FileStatusEntry> = {}): FileStatusEntry => ({
  path,
  status: "modified",
  added: 1,
  removed: 0,
  ...fields,
});
const fileEntry = (name: string) => ({ name, path: name, absolute: `/${name}`, type: "file" });
const nothing = () => {};

beforeEach(() => {
  setLocale("en");
  status = [entry("a.ts"), entry("b.ts"), entry("c.ts")];
  added = "first";
  openWindow();
});

afterEach(() => {
  closeWindow();
  localStorage.clear();
});

function openWindow(): void {
  attempt = { requestID: 0, directory, workspaceGeneration: 1 };
  const diff = ({ path }: { path: string }) => ({
    version: 1,
    file: new URLSearchParams(path.split("?")[1]).get("path"),
    truncated: false,
    hunks: [{ oldStart: 0, oldLines: 0, newStart: 1, newLines: 1, lines: [`+${added}`] }],
  });
  world = createThreadWorld({
    entries: [],
    answers: [
      { get: "/file/status", reply: () => status },
      { get: "/file/diff", reply: diff },
      { get: "/file/content", reply: { content: "text" } },
      {
        get: "/file",
        reply: Array.from({ length: 600 }, (_, at) => fileEntry(at === 0 ? "a.ts" : `file${at + 100}.ts`)),
      },
      { post: "/experimental/git/commit", reply: { hash: "abc123" } },
      { post: "/experimental/git/discard", reply: true },
    ],
  });
  world.runtime.actions.ensureInstance(directory);
  world.runtime.store.update(({ instances }) => {
    const instance = instances[directory];
    if (instance) Object.assign(instance, { fileStatus: status, vcs: { branch: "main" } });
  });
  place = document.createElement("div");
  place.style.cssText = "display:flex;width:700px;height:600px";
  document.body.append(place);
  root = createRoot(place);
}

function closeWindow(): void {
  root.unmount();
  place.remove();
  world.dispose();
}

function render(props: Partial<ContextPanelProps> = {}) {
  const panel = (
    <ContextPanel
      active
      sessionID="ses_1"
      workspacePreviewAttempt={attempt}
      onBeginPreviewRequest={() => {
        attempt = { ...attempt, requestID: attempt.requestID + 1 };
        return attempt;
      }}
      onOccupancyChange={nothing}
      onUserInteraction={nothing}
      onLayoutModeChange={nothing}
      onSubagentActiveChange={nothing}
      onRequestClose={nothing}
      onSubagentRequestHandled={nothing}
      onSubagentRequestResolved={nothing}
      onPreviewExpandedChange={nothing}
      {...props}
    />
  );
  root.render(world.wrap(panel));
}

let lastRequestID = 0;
const open = (pane: WorkbenchPane, sessionID = "ses_1"): PaneRequest => {
  lastRequestID += 1;
  return { kind: "pane", id: lastRequestID, directory, sessionID, pane };
};
const find = <T extends HTMLElement = HTMLElement>(selector: string) => place.querySelector<T>(selector);
const button = (name: string) => find(`button[aria-label="${name}"]`);
const press = async (name: string) => {
  await expect.poll(() => button(name)).not.toBeNull();
  button(name)?.click();
};
const tabs = () =>
  [...place.querySelectorAll("[data-right-tab-id]")].map((tab) => tab.getAttribute("data-right-tab-id"));
const sent = (path: string) => world.engine.requests.filter((request) => request.path === path);

function type(selector: string, text: string): void {
  const field = find<HTMLInputElement>(selector);
  const { set } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), "value") ?? {};
  if (field) set?.call(field, text);
  field?.dispatchEvent(new Event("input", { bubbles: true }));
}

/** Read until the new list comes: a read that is under way still brings the old one. */
async function tell(files: FileStatusEntry[]): Promise<void> {
  status = files;
  const read = async () => {
    await refreshWorkspaceFileStatus(world.runtime, directory);
    return world.runtime.store.get().instances[directory]?.fileStatus;
  };
  await expect.poll(read).toEqual(files);
}

test("the commit holds what is listed and ticked: what the filter hides too, what was unticked never", async () => {
  render({ requests: [open("diff")] });
  await press("Show files");
  await press("Select or deselect file b.ts");
  // More files change while the user writes.
  await tell([...status, entry("new.ts", { status: "added" })]);
  await expect.poll(() => button("Select or deselect file new.ts")?.ariaPressed).toBe("true");
  expect(button("Select or deselect file b.ts")?.ariaPressed).toBe("false");

  const commit = () => find<HTMLButtonElement>('[data-testid="commit"]');
  type('[data-testid="review-file-filter"]', "a.ts");
  type('[data-testid="commit-message"]', "   ");
  expect(commit()?.disabled).toBe(true);
  type('[data-testid="commit-message"]', " Weigh readings\n\nThe ebb, too ");
  await expect.poll(() => commit()?.disabled).toBe(false);
  expect(commit()?.textContent).toBe("Commit(3)");
  // Saved in an editor this moment: nobody has seen it in the list.
  status = [...status, entry("unseen.ts", { status: "added" })];
  commit()?.click();
  type('[data-testid="commit-message"]', "The next one");
  await expect.poll(() => find(".review-notice")?.textContent).toBe("Committed abc123");
  expect(find<HTMLInputElement>('[data-testid="commit-message"]')?.value).toBe("The next one");
  expect(sent("/experimental/git/commit").map(({ body }) => body)).toEqual([
    { message: "Weigh readings\n\nThe ebb, too", paths: ["a.ts", "c.ts", "new.ts"] },
  ]);
});

test("what is prepared for a commit waits while the review is closed, and over a restart", async () => {
  const requests = [open("diff")];
  render({ requests });
  await press("Show files");
  await press("Select or deselect file b.ts");
  type('[data-testid="commit-message"]', "Without b");
  await expect.poll(() => find('[data-testid="commit"]')?.textContent).toBe("Commit(2)");
  render({ requests, active: false });
  await expect.poll(() => find('[data-testid="commit"]')).toBeNull();
  render({ requests });
  await expect.poll(() => find('[data-testid="commit"]')?.textContent).toBe("Commit(2)");
  expect(find<HTMLInputElement>('[data-testid="commit-message"]')?.value).toBe("Without b");
  closeWindow();
  openWindow();
  render({ requests });
  await expect.poll(() => find('[data-testid="commit"]')?.textContent).toBe("Commit(2)");
  expect(find<HTMLInputElement>('[data-testid="commit-message"]')?.value).toBe("Without b");
});

test("an unticked file stays unticked when a hook puts it away while it runs", async () => {
  let endCommit = nothing;
  const answer = new Promise<{ hash: string }>((resolve) => {
    endCommit = () => resolve({ hash: "abc123" });
  });
  vi.spyOn(world.runtime.api, "gitCommit").mockReturnValue(answer);
  onTestFinished(() => void vi.restoreAllMocks());
  const requests = [open("diff")];
  render({ requests });
  await press("Show files");
  await press("Select or deselect file b.ts");
  type('[data-testid="commit-message"]', "Without b");
  await expect.poll(() => find('[data-testid="commit"]')?.textContent).toBe("Commit(2)");
  find('[data-testid="commit"]')?.click();
  await tell([entry("a.ts"), entry("c.ts")]);
  await expect.poll(() => button("Select or deselect file b.ts")).toBeNull();
  // The user looks elsewhere meanwhile.
  render({ requests, active: false });
  await expect.poll(() => find('[data-testid="commit"]')).toBeNull();
  render({ requests });
  await expect.poll(() => find('[data-testid="commit"]')).not.toBeNull();
  status = [entry("b.ts")];
  endCommit();
  await expect.poll(() => button("Select or deselect file b.ts")?.ariaPressed).toBe("false");
  await expect.poll(() => find('[data-testid="commit"]')?.textContent).toBe("Commit(0)");
});

test("what is unticked in one window is unticked in all", async () => {
  render({ requests: [open("diff")] });
  await press("Show files");
  await press("Select or deselect file b.ts");
  const ticks = () => ["a.ts", "b.ts", "c.ts"].map((path) => button(`Select or deselect file ${path}`)?.ariaPressed);
  await expect.poll(ticks).toEqual(["true", "false", "true"]);
  // Its storage is the same, so this page hears of what is written there.
  const other = document.createElement("iframe");
  place.append(other);
  const key = "ostrel.commitDrafts.v1";
  const drafts = localStorage.getItem(key) ?? "";
  other.contentWindow?.localStorage.setItem(key, drafts.replace("b.ts", "c.ts"));
  await expect.poll(ticks).toEqual(["true", "true", "false"]);
});

test("an unticked file stays so when it has left the list and changes anew, and the commit says what it leaves out", async () => {
  render({ requests: [open("diff")] });
  await press("Show files");
  await press("Select or deselect file b.ts");
  await press("Hide files");
  const note = () => find('[data-testid="unticked-files"]');
  await expect.poll(() => note()?.textContent).toBe("1 not ticked: b.ts");
  // Committed in a terminal, taken back or stashed.
  await tell([entry("a.ts")]);
  await expect.poll(note).toBeNull();
  await tell([entry("a.ts"), entry("b.ts", { added: 7 }), entry("lib/c.ts")]);
  await expect.poll(() => find('[data-testid="commit"]')?.textContent).toBe("Commit(2)");
  expect(note()?.textContent).toBe("1 not ticked: b.ts");

  note()?.click();
  const row = () => find('[role="menuitemcheckbox"]');
  await expect.poll(() => row()?.textContent).toBe("b.ts");
  row()?.click();
  await expect.poll(() => find('[data-testid="commit"]')?.textContent).toBe("Commit(3)");
  // A slip can be taken back as long as the menu is open.
  expect(row()?.ariaChecked).toBe("true");
  type('[data-testid="commit-message"]', "Ebb");
  await userEvent.click(find('[data-testid="commit"]') ?? place);
  await expect.poll(() => sent("/experimental/git/commit")).toHaveLength(1);
  expect(note()).toBeNull();
});

test("a commit has what the agent has just edited, though git takes its time to tell", async () => {
  render({ requests: [open("diff")] });
  await press("Show files");
  await press("Select or deselect file b.ts");
  type('[data-testid="commit-message"]', "All but b");
  await expect.poll(() => find('[data-testid="commit"]')?.textContent).toBe("Commit(2)");
  world.engine.answer({ get: "/file/status", reply: () => status, delayMs: 1_000 });
  status = [...status, entry("new.ts", { status: "added" })];
  const reads = sent("/file/status").length;
  world.send("file.edited", { file: `${directory}/new.ts` });
  await expect.poll(() => sent("/file/status").length).toBeGreaterThan(reads);
  find('[data-testid="commit"]')?.click();
  await expect
    .poll(() => sent("/experimental/git/commit").map(({ body }) => body))
    .toEqual([{ message: "All but b", paths: ["a.ts", "c.ts", "new.ts"] }]);
});

test("nothing is committed when all that was ticked is gone before the commit begins", async () => {
  render({ requests: [open("diff")] });
  await press("Show files");
  await press("Select or deselect file b.ts");
  await press("Select or deselect file c.ts");
  type('[data-testid="commit-message"]', "Only a");
  await expect.poll(() => find('[data-testid="commit"]')?.textContent).toBe("Commit(1)");
  world.engine.answer({ get: "/file/status", reply: () => status, delayMs: 500 });
  status = [entry("b.ts"), entry("c.ts")];
  const reads = sent("/file/status").length;
  world.send("file.edited", { file: `${directory}/a.ts` });
  await expect.poll(() => sent("/file/status").length).toBeGreaterThan(reads);
  find('[data-testid="commit"]')?.click();
  await expect.poll(() => find('[data-testid="commit"]')?.textContent).toBe("Commit(0)");
  await expect.poll(() => find(".review-notice")?.textContent).toBe("The ticked files have no changes any more");
  expect(find<HTMLInputElement>('[data-testid="commit-message"]')?.value).toBe("Only a");
  expect(sent("/experimental/git/commit")).toEqual([]);
});

test.each([
  ["hook refused", "hook refused"],
  ["\u001b[31m2 errors\u001b[39m\n".repeat(60), "2 errors\n".repeat(60).trim()],
  ["", "Commit failed: a Git hook may have refused it without saying why"],
])("a commit that fails says why and gives its message back (%#)", async (error, notice) => {
  world.engine.answer({ post: "/experimental/git/commit", status: 400, reply: { error }, delayMs: 2_000 });
  const requests = [open("diff")];
  render({ requests });
  await expect.poll(() => find('[data-testid="commit-message"]')).not.toBeNull();
  type('[data-testid="commit-message"]', "Try");
  await expect.poll(() => find<HTMLButtonElement>('[data-testid="commit"]')?.disabled).toBe(false);
  find('[data-testid="commit"]')?.click();
  // While its hooks run, the field is free for the next message.
  await expect.poll(() => find<HTMLInputElement>('[data-testid="commit-message"]')?.value).toBe("");
  // The user looks elsewhere until they have refused.
  render({ requests, active: false });
  await expect.poll(() => find('[data-testid="commit"]')).toBeNull();
  await expect.poll(() => localStorage.getItem("ostrel.commitDrafts.v1")).toContain("Try");
  render({ requests });
  await expect.poll(() => find('.review-notice[role="alert"]')?.textContent).toBe(notice);
  expect(find<HTMLInputElement>('[data-testid="commit-message"]')?.value).toBe("Try");
});

test("discarding asks first, about the files that are listed, and takes all of them", async () => {
  render({ requests: [open("diff")] });
  await press("Show files");
  await press("Select or deselect file b.ts");
  await press("Discard all");
  await expect.poll(() => find('[role="group"][aria-label^="Discard all"]')?.textContent).toContain("3 files");
  expect(document.activeElement).toBe(button("Confirm discarding all changes"));
  // Escape takes no focus from a field in which the user writes by now.
  const field = find('[data-testid="commit-message"]');
  field?.focus();
  await userEvent.keyboard("{Escape}");
  await expect.poll(() => button("Discard all")).not.toBeNull();
  await new Promise(requestAnimationFrame);
  expect(document.activeElement).toBe(field);
  await press("Discard all");
  // The question was about other files: it is asked again.
  await tell(status.slice(0, 2));
  await expect.poll(() => button("Confirm discarding all changes")).toBeNull();
  expect(sent("/experimental/git/discard")).toEqual([]);
  await press("Discard all");
  await press("Confirm discarding all changes");
  await expect
    .poll(() => sent("/experimental/git/discard").map(({ body }) => body))
    .toEqual([{ paths: ["a.ts", "b.ts"] }]);
});

test("a diff is read again when its file is edited, though its counts stay the same", async () => {
  render({ requests: [open("diff")] });
  const shown = () => find('[data-review-file-path="a.ts"] .diff-add .diff-text')?.textContent;
  await expect.poll(shown).toBe("first");
  added = "second";
  world.send("file.edited", { file: `${directory}/a.ts` });
  await expect.poll(shown).toBe("second");

  // Not every engine tells which files a command has written.
  added = "by a command";
  world.send("session.status", { sessionID: "ses_1", status: { type: "idle" } });
  await expect.poll(shown).toBe("by a command");
  added = "in the background";
  const shell = { id: "sh_1", sessionID: "ses_1", status: "exited" } as const;
  world.send("shell.started", { info: { ...shell, type: "shell", command: "make", status: "running", startedAt: 1 } });
  world.send("shell.exited", shell);
  await expect.poll(shown).toBe("in the background");
  added = "in another program";
  window.dispatchEvent(new Event("focus"));
  await expect.poll(shown).toBe("in another program");
});

test("a diff that is still the same after a command isn't drawn anew", async () => {
  await tell([entry("a.ts")]);
  render({ requests: [open("diff")] });
  const reads = () => sent("/file/diff?path=a.ts").length;
  await expect.poll(() => find(".diff-add .diff-token")).not.toBeNull();
  const [drawn, read] = [vi.mocked(highlightDiffRows).mock.calls.length, reads()];
  world.send("session.status", { sessionID: "ses_1", status: { type: "idle" } });
  await expect.poll(reads).toBeGreaterThan(read);
  await expect.poll(() => find("[data-outdated]")).toBeNull();
  expect(vi.mocked(highlightDiffRows)).toHaveBeenCalledTimes(drawn);
});

test("a file on show is read again when the agent or another program has edited it", async () => {
  let content = "before";
  world.engine.answer({ get: "/file/content", reply: () => ({ content }) });
  render({ sessionID: "ses_reading", requests: [open("files", "ses_reading")] });
  await expect.poll(() => find('[data-testid="files-panel"] [data-kind="file"]')).not.toBeNull();
  find('[data-testid="files-panel"] [data-kind="file"]')?.click();
  await expect.poll(() => find(".code-preview")?.textContent).toContain("before");
  content = "after";
  world.send("file.edited", { file: `${directory}/a.ts` });
  await expect.poll(() => find(".code-preview")?.textContent).toContain("after");

  // Not every engine tells which files a command has written.
  world.runtime.store.update(({ instances }) => {
    Object.assign(instances[directory]?.hydrated ?? {}, { ses_reading: true });
  });
  content = "by a command";
  const result = { input: {}, output: "", title: "", metadata: {}, time: { start: 1, end: 2 } };
  const state = { status: "completed", ...result } as const;
  const ids = { id: "prt_1", sessionID: "ses_reading", messageID: "msg_1", callID: "call_1" };
  world.send("message.part.updated", { part: { ...ids, type: "tool", tool: "bash", state } });
  await expect.poll(() => find(".code-preview")?.textContent).toContain("by a command");

  content = "by another program";
  window.dispatchEvent(new Event("focus"));
  await expect.poll(() => find(".code-preview")?.textContent).toContain("by another program");

  // Who comes back while the engine can't be reached still has the text.
  let wasGone = false;
  const changes = new MutationObserver(() => {
    wasGone ||= find(".code-preview") === null;
  });
  changes.observe(place, { childList: true, subtree: true });
  const countReads = () => world.engine.requests.filter(({ path }) => path.startsWith("/file/content")).length;
  const reads = countReads();
  world.engine.answer({ get: "/file/content", cut: "before", times: 1 });
  window.dispatchEvent(new Event("focus"));
  await expect.poll(countReads).toBe(reads + 1);
  content = "later";
  window.dispatchEvent(new Event("focus"));
  await expect.poll(() => find(".code-preview")?.textContent).toContain("later");
  changes.disconnect();
  expect(wasGone).toBe(false);
});

test("each session has its own tabs and finds them again", async () => {
  render({ requests: [open("diff")] });
  await expect.poll(tabs).toEqual(["diff", "workflow"]);
  render({ requests: [open("files")] });
  await expect.poll(() => find('[data-testid="files-panel"] [data-kind="file"]')).not.toBeNull();
  find('[data-testid="files-panel"] [data-kind="file"]')?.click();
  await expect.poll(() => find(".code-preview")?.textContent).toContain("text");
  const opened = tabs();
  expect(opened).toHaveLength(4);

  render({ sessionID: "ses_2" });
  await expect.poll(tabs).toEqual(["workflow"]);
  expect(find(".panel-home")).not.toBeNull();
  render({ sessionID: "ses_1" });
  await expect.poll(tabs).toEqual(opened);
  await expect.poll(() => find(".code-preview")?.textContent).toContain("text");
});

test("all that is asked for in one go opens, the last of it on show", async () => {
  const sessionID = "ses_many";
  const ask = (pane: WorkbenchPane) => open(pane, sessionID);
  const asked = (["files", "diff", "tasks"] as const).map(ask);
  render({ sessionID, requests: asked });
  await expect.poll(tabs).toEqual(["diff", "tasks", "files", "workflow"]);
  const shown = () => find('[role="tab"][aria-selected="true"]')?.dataset["rightTabId"];
  expect(shown()).toBe("tasks");
  // What was opened already stays as the user has left it.
  find('[data-right-tab-id="files"]')?.click();
  const requests = [...asked, ask("todos")];
  render({ sessionID, requests });
  await expect.poll(tabs).toEqual(["diff", "tasks", "todos", "files", "workflow"]);
  expect(shown()).toBe("todos");
  // Also after a look at the home view, which has no panel.
  find('[data-right-tab-id="files"]')?.click();
  root.render(null);
  await expect.poll(tabs).toEqual([]);
  render({ sessionID, requests });
  await expect.poll(shown).toBe("files");
});

test("the keys that scroll go to a file that a click has opened, but a begun sentence goes on", async () => {
  onTestFinished(keepFocus());
  const field = document.createElement("textarea");
  place.before(field);
  onTestFinished(() => field.remove());
  render({ sessionID: "ses_read", requests: [open("files", "ses_read")] });
  await expect.poll(() => find("[title='a.ts']")).not.toBeNull();
  await userEvent.click(find("[title='a.ts']") as HTMLElement);
  await expect.poll(() => document.activeElement?.className).toBe("code-preview");
  await userEvent.fill(field, "Half");
  await userEvent.click(find('[data-right-tab-id="files"]') as HTMLElement);
  await userEvent.click(find('[data-right-tab-id$="a.ts"]') as HTMLElement);
  await expect.poll(() => find(".code-preview")).not.toBeNull();
  await userEvent.keyboard(" on");
  expect(field.value).toBe("Half on");
});

test("a tab that is closed by key leaves the focus to its neighbour, and a held key closes no more", async () => {
  const ask = (pane: WorkbenchPane) => open(pane, "ses_keys");
  render({ sessionID: "ses_keys", requests: [ask("files"), ask("tasks"), ask("diff")] });
  await expect.poll(tabs).toEqual(["tasks", "diff", "files", "workflow"]);
  find('[data-right-tab-id="diff"]')?.focus();
  await userEvent.keyboard("{Delete}");
  await expect.poll(() => document.activeElement).toBe(find('[data-right-tab-id="tasks"]'));
  document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key: "Delete", repeat: true, bubbles: true }));
  await new Promise(requestAnimationFrame);
  expect(tabs()).toEqual(["tasks", "files", "workflow"]);
});

test("asking for a terminal shows a running one, not one that has ended or was just closed", async () => {
  const sessionID = "ses_terminals";
  const pty = (id: string, status: "running" | "exited") => ({ id, title: id, status });
  const list = (...ptys: ReturnType<typeof pty>[]) =>
    world.runtime.store.update(({ instances }) => {
      const instance = instances[directory];
      if (instance) instance.ptys = ptys;
    });
  world.engine.answer({ delete: "/pty/one", delayMs: 60_000, reply: true });
  list(pty("one", "running"));
  const requests = [open("terminal", sessionID)];
  const ask = () => {
    requests.push(open("terminal", sessionID));
    render({ sessionID, requests: [...requests] });
  };
  render({ sessionID, requests: [...requests] });
  await expect.poll(tabs).toEqual(["terminal:one", "workflow"]);
  find('[data-right-tab-id="terminal:one"] button')?.click();
  await expect.poll(tabs).toEqual(["workflow"]);
  list(pty("one", "running"), pty("two", "running"));
  ask();
  await expect.poll(tabs).toEqual(["terminal:two", "workflow"]);
  list(pty("one", "running"), pty("two", "exited"), pty("three", "running"));
  ask();
  await expect.poll(tabs).toEqual(["terminal:two", "terminal:three", "workflow"]);
  // Whoever types in a terminal that is closed goes on in the next one.
  list(pty("one", "running"), pty("two", "running"), pty("three", "running"));
  const isTypingIn = (id: string) => document.activeElement?.closest(`[data-pty-id="${id}"]`) !== null;
  await expect.poll(() => isTypingIn("three")).toBe(true);
  requests.push(open("files", sessionID));
  ask();
  await expect.poll(() => isTypingIn("two")).toBe(true);
  expect(tabs()).toEqual(["files", "terminal:two", "terminal:three", "workflow"]);
  find('[data-right-tab-id="terminal:two"] button')?.click();
  await expect.poll(() => isTypingIn("three")).toBe(true);
});

test("the window's terminals that no session shows come back together", async () => {
  const list = (...ptys: [string, "running" | "exited"][]) =>
    world.runtime.store.update(({ instances }) => {
      const instance = instances[directory];
      if (instance) instance.ptys = ptys.map(([id, status]) => ({ id, title: id, status }));
    });
  const requests: PaneRequest[] = [];
  const ask = (sessionID: string) => {
    requests.push(open("terminal", sessionID));
    render({ sessionID, requests: [...requests] });
  };
  const made = ["one", "two"];
  world.engine.answer({ post: "/pty", reply: () => ({ id: made.shift() }) });
  ask("");
  await expect.poll(tabs).toEqual(["terminal:one", "workflow"]);
  list(["one", "exited"]);
  ask("");
  await expect.poll(tabs).toContain("terminal:two");
  list(["one", "running"], ["two", "running"], ["another window's", "running"]);
  render({ sessionID: "ses_a" });
  await expect.poll(tabs).toEqual(["workflow"]);
  ask("ses_a");
  await expect.poll(tabs).toEqual(["terminal:one", "terminal:two", "workflow"]);
  ask("ses_b");
  await expect.poll(tabs).toEqual(["terminal:one", "workflow"]);
});

test("what stands beside a new conversation stays as it is when that becomes a session", async () => {
  render({ sessionID: "", requests: [open("browser", "")] });
  await expect.poll(() => find('[data-testid="browser-pane"]')).not.toBeNull();
  const page = find('[data-testid="browser-pane"]');
  await expect.poll(() => page?.querySelector("input")?.matches(":focus")).toBe(true);
  markConversationStarted(directory, "ses_new");
  render({ sessionID: "ses_new" });
  await expect.poll(() => getSessionTabState(directory, "ses_new")?.tab).toBe("browser:1");
  expect(find('[data-testid="browser-pane"]')).toBe(page);
  // Any other session has tabs of its own.
  render({ sessionID: "ses_3" });
  await expect.poll(tabs).toEqual(["workflow"]);
});

test("what is typed before an opened pane is there does nothing, then or later", async () => {
  const refusal = testGate();
  world.engine.answer({ post: "/pty", after: refusal.opened, status: 500, reply: {} });
  render({ sessionID: "ses_typing" });
  const openFromMenu = async (name: string) => {
    await expect.poll(() => button("New tab")).not.toBeNull();
    button("New tab")?.focus();
    button("New tab")?.click();
    const item = () =>
      [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')].find((each) => each.textContent === name);
    await expect.poll(item).toBeDefined();
    item()?.click();
    await expect.poll(item).toBeUndefined();
  };
  const reached: string[] = [];
  const onKeyDown = ({ key, defaultPrevented }: KeyboardEvent) => defaultPrevented || reached.push(key);
  addEventListener("keydown", onKeyDown);
  onTestFinished(() => removeEventListener("keydown", onKeyDown));
  await openFromMenu("Terminal");
  await expect.poll(() => document.activeElement?.getAttribute("data-testid")).toBe("context-panel");
  await userEvent.keyboard("cd 1{Enter}{Escape}{Control>}k{/Control}");
  expect(reached).toEqual(["Escape", "Control", "k"]);
  refusal.open();
  // No terminal was made: the keys are the window's again.
  await expect.poll(() => document.activeElement).toBe(document.body);
  expect(document.querySelector('[role="menu"]')).toBeNull();

  await openFromMenu("Browser");
  const address = () => find<HTMLInputElement>('[data-testid="browser-pane"] input');
  await expect.poll(() => address()?.matches(":focus")).toBe(true);
  expect(address()?.value).toBe("");
  // The one key that leads out of every pane. What is typed next isn't the rest of what was typed there.
  noteTyping(document.body);
  await userEvent.keyboard("{Control>}{F6}{/Control}");
  expect(typedInto()).toBeUndefined();
  await expect.poll(() => document.activeElement?.getAttribute("data-right-tab-id")).toBe("browser:1");
});

test("a command's output has no colour codes, and it is ended once, though its row was closed meanwhile", async () => {
  world.engine.answer({ delete: "/shell/sh_1", delayMs: 300, reply: true });
  world.runtime.store.update(({ instances }) => {
    const instance = instances[directory];
    const run = { id: "sh_1", sessionID: "ses_1", command: "sleep 9", status: "running", startedAt: Date.now() };
    const shellOutput = { sh_1: "\u001b[32mready\u001b[0m" };
    if (instance) Object.assign(instance, { shells: [{ ...run, description: "Wait", type: "shell" }], shellOutput });
  });
  render({ requests: [open("tasks")] });
  const row = () => find(".side-task-head");
  const end = () => find<HTMLButtonElement>(".side-task-actions button");
  await expect.poll(row).not.toBeNull();
  row()?.click();
  await expect.poll(() => find(".side-task-output")?.textContent).toBe("ready");
  end()?.click();
  await expect.poll(() => end()?.disabled).toBe(true);
  row()?.click();
  await expect.poll(end).toBeNull();
  row()?.click();
  await expect.poll(() => end()?.disabled).toBe(true);
  await expect.poll(() => find('.side-task-actions [role="status"]')).not.toBeNull();
});

test("the tasks never say that there are none while a subagent is listed", async () => {
  render({ requests: [open("tasks")] });
  const text = () => find('[data-right-tab-id="tasks"]') && find(".panel-body")?.textContent;
  await expect.poll(text).toContain("No background tasks");
  const question = prompt("Look", {}, "ses_1");
  const { info, parts } = reply(question, [
    tool("task", { description: "Check the gauges", subagent_type: "general" }),
  ]);
  world.runtime.store.update(({ instances }) => {
    const instance = instances[directory];
    if (instance) Object.assign(instance, { messages: { ses_1: [info] }, parts: { [info.id]: parts } });
  });
  await expect.poll(() => find(".subagent-row")?.textContent).toContain("Check the gauges");
  expect(text()).not.toMatch(/No (background|running) tasks/);
});

test("an opened subagent leads to its tab, unless the user is writing", async () => {
  const { info, parts } = reply(prompt("Look", {}, "ses_agents"), [
    tool("task", { description: "Check the gauges", subagent_type: "general" }),
    tool("task", { description: "Check the charts", subagent_type: "general" }),
  ]);
  world.runtime.store.update(({ instances }) => {
    const instance = instances[directory];
    if (!instance) return;
    Object.assign(instance, {
      hydrated: { ses_agents: true },
      messages: { ses_agents: [info] },
      parts: { [info.id]: parts },
    });
  });
  const words = document.createElement("textarea");
  document.body.append(words);
  onTestFinished(() => words.remove());
  words.focus();
  for (const [index, part] of parts.entries()) {
    const id = index + 1;
    const target = { kind: "subagent", requestID: id, partID: part.id, agent: "general" } as const;
    render({ sessionID: "ses_agents", subagentRequest: { id, targets: [target] } });
    const tab = () => find(`[data-testid="dock-tab-subagent"][data-subagent-part-id="${part.id}"]`);
    await expect.poll(tab).not.toBeNull();
    await new Promise(requestAnimationFrame);
    if (index > 0) await expect.poll(() => document.activeElement).toBe(tab());
    else expect(document.activeElement).toBe(words);
    words.blur();
  }
});

test("a long folder shows at once what is searched for, wherever it was scrolled to", async () => {
  render({ sessionID: "ses_long", requests: [open("files", "ses_long")] });
  await expect.poll(() => find(".files-rows")).not.toBeNull();
  find(".files-list")?.scrollTo(0, 9_000);
  await expect.poll(() => find(".files-rows")?.textContent).toContain("file450.ts");
  // Before the browser tells that it has scrolled back.
  find(".files-list")?.addEventListener("scroll", (event) => event.stopPropagation(), { capture: true });
  type(".files-panel input", "file112.ts");
  await expect.poll(() => find(".files-rows")?.textContent).toBe("file112.ts");
});

test("an attached file from elsewhere is read again when the agent has edited it", async () => {
  let text = "before";
  vi.stubGlobal("ostrel", { readDocFile: async () => ({ name: "a.txt", mime: "text/plain", base64: btoa(text) }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const place = { absolutePath: "/mail/a.txt", name: "a.txt", mime: "text/plain" };
  const target = { kind: "file", scope: "external", ...place } as const;
  render({ sessionID: "ses_mail", requests: [{ kind: "detail", id: 1, directory, sessionID: "ses_mail", target }] });
  await expect.poll(() => find(".code-preview")?.textContent).toContain("before");
  text = "after";
  world.send("file.edited", { file: "/mail/a.txt" });
  await expect.poll(() => find(".code-preview")?.textContent).toContain("after");
});

test("tabs of files with the same name tell their folders", async () => {
  for (const [id, relativePath] of ["a.ts", "old/src/b.ts", "new/src/b.ts"].entries()) {
    const place = { absolutePath: `${directory}/${relativePath}`, relativePath, name: relativePath };
    const target = { kind: "file", scope: "workspace", ...place } as const;
    render({
      requests: [{ kind: "detail", id: id + 1, directory, sessionID: "ses_names", target }],
      sessionID: "ses_names",
    });
    await expect.poll(() => tabs()).toHaveLength(id + 2);
  }
  const names = [...place.querySelectorAll("[data-right-tab-id]")].map((tab) => tab.textContent);
  expect(names).toEqual(["a.ts", "old/src/b.ts", "new/src/b.ts", "Workflows"]);
});
