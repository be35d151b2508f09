import { useState } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { ScratchComposer, useScratch } from "./ScratchComposer";

function Home({ onSend }: { readonly onSend: (text: string) => Promise<void> }) {
  const [request, setRequest] = useState(0);
  const scratch = useScratch({ workspaceAvailable: true, request, onSend, onAddWorkspace: () => {} });
  return (
    <>
      <button type="button" onClick={() => setRequest(request + 1)}>
        Ask
      </button>
      {scratch.isOpen && <ScratchComposer scratch={scratch} project="tidewatch" />}
    </>
  );
}

test("a quick question is kept until it was sent, and the focus is where the user goes on", async () => {
  const conversation = document.body.appendChild(document.createElement("input"));
  const place = document.body.appendChild(document.createElement("div"));
  const onSend = vi.fn(async () => conversation.focus()).mockRejectedValueOnce(new Error("No model"));
  const show = () => {
    const root = createRoot(place);
    root.render(<Home onSend={onSend} />);
    return root;
  };
  let root = show();
  onTestFinished(() => {
    root.unmount();
    place.remove();
    conversation.remove();
  });
  const ask = page.getByRole("button", { name: "Ask" });
  const field = page.getByTestId("home-scratch-input");
  await ask.click();
  await field.fill("Why?");
  await userEvent.keyboard("{Escape}");
  await expect.element(ask).toHaveFocus();

  root.unmount();
  root = show();
  await ask.click();
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard(" And how?{Enter}");
  await expect.element(page.getByText("No model")).toBeVisible();
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard("{Enter}");
  await expect.element(field).not.toBeInTheDocument();
  expect([onSend.mock.calls, document.activeElement]).toEqual([[["Why? And how?"], ["Why? And how?"]], conversation]);
});
