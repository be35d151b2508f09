import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import "../../ui/tokens.css";
import "../../ui/base.css";
import { KnowledgeSettings } from "./KnowledgeSettings";

afterEach(() => vi.unstubAllGlobals());

test("a double click on authorizing doesn't cancel it", async () => {
  const asked: string[] = [];
  vi.stubGlobal("ostrel", {
    async knowledgeCredential({ action }: { readonly action: string }) {
      asked.push(action);
      if (action === "authorize") await new Promise(() => {});
      return { ok: false, error: { code: "credential_interaction_required" } };
    },
    knowledgeCredentialCancel: async () => void asked.push("cancel"),
  });
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(<KnowledgeSettings />);
  await page.getByRole("button", { name: "授权" }).dblClick();
  await expect.element(page.getByRole("button", { name: "取消" })).toBeEnabled();
  expect(asked).toEqual(["status", "authorize"]);
  root.unmount();
});
