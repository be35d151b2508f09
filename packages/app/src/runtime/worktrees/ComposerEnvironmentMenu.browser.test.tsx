import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { type TestClock, testClock } from "../../../test/clock";
import { testEngine, testStream } from "../../../test/engine";
import { TEST_RUNTIME_PARTS } from "../../../test/runtimeParts";
import { TestWindow } from "../../../test/TestWindow";
import { createOstrelRuntime } from "../../connection/createOstrelRuntime";
import { onPageEvent } from "../../util/pageEvents";
import { setCurrentWorkspace } from "../workspace/currentWorkspace";
import { ComposerEnvironmentMenu } from "./ComposerEnvironmentMenu";

const trigger = () => document.querySelector<HTMLElement>('[data-testid="composer-environment-trigger"]');
const items = () => [...document.querySelectorAll<HTMLElement>('[role="menu"] [role^="menuitem"]')];
const focused = () => document.activeElement?.textContent;
const noRepositories = async () => [];

/** The menu of a repository with one worktree, open. */
async function openMenu(): Promise<{ clock: TestClock; chosen: unknown[] }> {
  const clock = testClock();
  const engine = testEngine(
    [
      { get: "/global/event", stream: testStream() },
      { get: "/experimental/worktree", reply: ["/trees/quiet-pine"] },
      { post: "/experimental/worktree", reply: { name: "n", branch: "b", directory: "/trees/new" }, delayMs: 100 },
    ],
    clock,
  );
  vi.stubGlobal("fetch", engine.fetch);
  const runtime = createOstrelRuntime({
    ...TEST_RUNTIME_PARTS,
    baseUrl: engine.baseUrl,
    workspaceEnabled: () => false,
    isWorkspaceActive: () => false,
    timers: clock,
  });
  runtime.actions.ensureInstance("/repo").project = { id: "p", worktree: "/repo", vcs: "git", sandboxes: [] };
  const chosen: unknown[] = [];
  const stopEvents = onPageEvent("ostrel:select-environment", (detail) => chosen.push(detail));
  const host = document.createElement("div");
  document.body.append(host);
  const root = createRoot(host);
  onTestFinished(() => {
    root.unmount();
    host.remove();
    stopEvents();
    runtime.dispose();
    vi.unstubAllGlobals();
  });
  root.render(
    <TestWindow runtime={runtime} directory="/repo">
      <ComposerEnvironmentMenu listRepositories={noRepositories} />
    </TestWindow>,
  );
  await expect.poll(trigger).not.toBeNull();
  trigger()?.click();
  await expect.poll(() => items().length).toBe(3);
  return { clock, chosen };
}

test("goes by keyboard, and gives the focus back", async () => {
  const { chosen } = await openMenu();
  expect(focused()).toContain("本地工作区");
  await userEvent.keyboard("{Escape}");
  await expect.poll(() => items().length).toBe(0);
  expect(document.activeElement).toBe(trigger());
  await userEvent.keyboard("{Enter}");
  await expect.poll(() => items().length).toBe(3);
  await userEvent.keyboard("{ArrowDown}");
  expect(focused()).toContain("quiet-pine");
  await userEvent.keyboard("{Enter}");
  expect(chosen).toEqual([{ directory: "/trees/quiet-pine" }]);
});

test.each([
  ["moves the window", "/repo", [{ directory: "/trees/new" }]],
  ["leaves a window alone that has gone elsewhere", "/other", []],
])("a new worktree %s", async (_name, current, expected) => {
  const { clock, chosen } = await openMenu();
  items().at(-1)?.click();
  await expect.poll(() => items().at(-1)?.textContent).toContain("正在创建…");
  setCurrentWorkspace(current, false);
  await clock.advance(100);
  await clock.advance(0);
  expect(chosen).toEqual(expected);
});

test("closes when its button is scrolled, not when an answer beside it scrolls", async () => {
  await openMenu();
  const answer = document.body.appendChild(document.createElement("p"));
  answer.dispatchEvent(new Event("scroll"));
  answer.remove();
  await new Promise(requestAnimationFrame);
  expect(items().length).toBe(3);
  trigger()?.parentElement?.dispatchEvent(new Event("scroll"));
  await expect.poll(() => items().length).toBe(0);
});

test("opened again while a worktree is being made, it offers no second one", async () => {
  await openMenu();
  items().at(-1)?.click();
  await userEvent.keyboard("{Escape}");
  await expect.poll(() => items().length).toBe(0);
  trigger()?.click();
  await expect.poll(() => items().length).toBe(3);
  expect(items().at(-1)).toBeDisabled();
});
