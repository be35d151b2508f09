import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { page } from "vitest/browser";
import "../../ui/tokens.css";
import "../../ui/base.css";
import { createThreadWorld, DIRECTORY, SESSION } from "../../../test/thread";
import { PeerDialog } from "./PeerDialog";

test("a letter that isn't accepted is kept, also when the dialog is closed", async () => {
  const peer = (id: string, name: string) => ({ id, name, ref: id, kind: "peer", status: "idle", directory: "/maps" });
  const send = `/session/${SESSION}/peers/send`;
  const world = createThreadWorld({
    entries: [],
    answers: [
      {
        get: `/session/${SESSION}/peers`,
        reply: {
          subagents: [],
          peers: [peer("ses_map", "harbor-map"), peer("ses_new", "New session - 2026-12-27T15:30:24.167Z")],
        },
      },
      { post: send, status: 500, times: 1 },
      { post: send, reply: { success: true, status: "queued", targetSessionID: "ses_map" } },
    ],
  });
  const place = document.createElement("div");
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
    world.dispose();
  });
  const show = (isOpen: boolean) =>
    root.render(
      world.wrap(isOpen && <PeerDialog directory={DIRECTORY} sessionID={SESSION} onClose={() => show(false)} />),
    );
  show(true);
  await expect.element(page.getByRole("button", { name: "新会话" })).toBeInTheDocument();
  await page.getByRole("button", { name: "harbor-map" }).click();
  const text = page.getByTestId("peer-compose-input");
  await text.fill("Please rebuild the tiles.");
  await page.getByTestId("peer-send").click();
  await expect.element(page.getByRole("alert")).toHaveTextContent("内容已保留");
  await expect.element(text).toHaveValue("Please rebuild the tiles.");

  show(false);
  await expect.element(text).not.toBeInTheDocument();
  show(true);
  await expect.element(text).toHaveValue("Please rebuild the tiles.");
  await page.getByTestId("peer-send").click();
  await expect.element(page.getByTestId("peer-direct-receipt")).toHaveTextContent("harbor-map");
  const letters = world.engine.requests.filter(({ path }) => path === send).map(({ body }) => body);
  expect(letters).toEqual(
    [1, 2].map(() => ({ to: "ses_map", message: "Please rebuild the tiles.", notifyWhenIdle: false })),
  );
});
