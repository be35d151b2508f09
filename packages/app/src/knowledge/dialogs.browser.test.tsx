import { systemTimers } from "@ostrel/protocol/async";
import { BUILTIN_KNOWLEDGE_ENDPOINT as ENDPOINT } from "@ostrel/protocol/knowledge";
import type { ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { pageRuntime } from "../../gallery/pageRuntime";
import { testEngine } from "../../test/engine";
import { TestWindow } from "../../test/TestWindow";
import "../ui/tokens.css";
import "../ui/base.css";
import { WorkspaceKnowledgeDialog } from "./link/WorkspaceKnowledgeDialog";
import { Marketplace } from "./market/Marketplace";
import { MemoryControls } from "./memory/MemoryControls";

const nothing = () => {};
let unmount = nothing;
function show(view: ReactNode): void {
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(view);
  unmount = () => root.unmount();
}
afterEach(() => {
  unmount();
  vi.unstubAllGlobals();
});

test("memory that is switched off is off, even if its board is closed at once and opened again", async () => {
  const headers = { "x-orvane-memory-beta-control": "ready", "x-orvane-memory-beta-default": "on" };
  let enabled = true;
  const switchOff = () => {
    enabled = false;
    return {};
  };
  const config = { get: "/config", headers, reply: () => ({ memory: { beta: { enabled } } }) };
  const engine = testEngine([config, { patch: "/config", reply: switchOff, delayMs: 100 }], systemTimers);
  const board = <MemoryControls transport={engine} directory="/w" onRefresh={nothing} />;
  show(board);
  const memory = page.getByRole("switch");
  await expect.element(memory).toBeEnabled();
  engine.answer({ ...config, delayMs: 50 });
  await memory.click();
  unmount();
  show(board);
  await expect.element(memory).toBeEnabled();
  await expect.element(memory).not.toBeChecked();
});

test("a double click replaces no default project: nobody has read the question yet", async () => {
  const projects = ["a", "b"].map((letter) => ({ id: `prj_${letter.repeat(36)}`, name: letter, role: "editor" }));
  const asked: string[] = [];
  vi.stubGlobal("ostrel", {
    knowledgeWorkspaceStatus: async () => ({ ok: true, result: { projectId: projects[0]?.id, endpoint: ENDPOINT } }),
    async knowledge({ action }: { readonly action: string }) {
      asked.push(action);
      const profile = { endpoint: ENDPOINT, actor: { id: "lin" } };
      const summary = { configuration: "saved", runtimeApply: "ready", accountVersion: 1, profile };
      return { ok: true, value: action === "account-summary" ? summary : { ...profile, accountVersion: 1, projects } };
    },
  });
  show(<WorkspaceKnowledgeDialog directory="/w" onClose={nothing} onOpenCredentials={nothing} />);
  await page.getByRole("button", { name: "获取可访问项目" }).click();
  await page.getByRole("combobox").selectOptions(`b · ${projects[1]?.id}`);
  await page.getByRole("button", { name: "设为默认项目" }).click();
  const confirm = page.getByRole("button", { name: "确认切换" });
  confirm.element().dispatchEvent(new MouseEvent("click", { bubbles: true, detail: 2 }));
  await confirm.click();
  expect(asked.filter((action) => action === "workspace-connect")).toHaveLength(1);
});

test("a list that can't be read isn't called empty", async () => {
  const listAgents = vi.fn(async () => [{ name: "explore" }]).mockRejectedValueOnce(new Error("A broken file"));
  const runtime = pageRuntime({ api: { listAgents } as object });
  show(
    <TestWindow runtime={runtime} directory="/w">
      <Marketplace tab="agents" onClose={nothing} />
    </TestWindow>,
  );
  await expect.element(page.getByRole("alert")).toHaveTextContent("A broken file");
  expect(page.getByText("暂无条目").query()).toBeNull();
  await page.getByRole("button", { name: "重新读取" }).click();
  await expect.element(page.getByText("explore")).toBeVisible();
});

test("a skill's folder is deleted only while the question is in view of the pointer", async () => {
  const removeSkill = vi.fn(async () => ({ ok: true }));
  vi.stubGlobal("ostrel", { removeSkill });
  const location = "/home/lin/.config/orvane/skill/tide/SKILL.md";
  const api: object = {
    listSkills: async () => [{ name: "tide", description: "", location }],
    marketplaceList: async () => [],
    disposeInstance: async () => {},
  };
  show(
    <TestWindow runtime={pageRuntime({ api })} directory="/w">
      <Marketplace tab="skills" onClose={nothing} />
    </TestWindow>,
  );
  const ask = page.getByRole("button", { name: "移除" });
  const confirm = page.getByRole("button", { name: "删除其文件夹？" });
  await ask.click();
  await expect.element(confirm).toBeVisible();
  await page.getByText("tide", { exact: true }).hover();
  await expect.element(ask).toBeVisible();
  await ask.click();
  expect(removeSkill).not.toHaveBeenCalled();
  await userEvent.keyboard("{Enter}");
  await expect.poll(() => removeSkill.mock.calls).toEqual([["tide"]]);
});
