import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import "../../ui/tokens.css";
import "../../ui/base.css";
import { Dialog } from "../../ui/Dialog";
import { KnowledgeSettings } from "./KnowledgeSettings";

afterEach(() => vi.unstubAllGlobals());

test("after a token was saved with Enter, the focus isn't on the button that deletes it", async () => {
  let stored = false;
  vi.stubGlobal("ostrel", {
    async knowledgeCredential({ action }: { readonly action: string }) {
      if (action === "save") stored = true;
      const state = stored ? "configured" : "missing";
      return { ok: true, result: { credential: { source: stored ? "store" : "none", state, stored }, saved: stored } };
    },
  });
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  root.render(
    <Dialog title="Settings" onClose={() => {}}>
      <KnowledgeSettings />
    </Dialog>,
  );
  await page.getByLabelText("Nexil Token").fill("secret");
  await userEvent.keyboard("{Enter}");
  await expect.element(page.getByRole("button", { name: "更换令牌" })).toHaveFocus();
  root.unmount();
});
