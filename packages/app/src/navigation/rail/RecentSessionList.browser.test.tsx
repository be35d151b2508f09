import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { userEvent } from "vitest/browser";
import { createThreadWorld, sessionRecord } from "../../../test/thread";
import { DEFAULT_SESSION_FILTER } from "../../session/lists/catalogue";
import { RecentSessionList } from "./RecentSessionList";

/** Conversations that were made one after the other. */
function catalogOf(ids: readonly string[]) {
  const directory = "/harbor-map";
  const sessions = ids.map((id, index) => ({
    ...{ ...sessionRecord(id), directory, title: id },
    time: { created: index + 1, updated: index + 1 },
  }));
  const rows = sessions.map((session) => ({ directory, projectName: "harbor-map", session, activity: 1 }));
  const sources = [{ directory, sessions }];
  return { rows, sources, directories: [directory], loading: false, loaded: 1, awaited: [], errors: [], revision: 1 };
}

test("the newest conversations stay as they are while the menu of one is open", async () => {
  const { wrap, dispose } = createThreadWorld({ entries: [] });
  const place = document.createElement("div");
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
    dispose();
  });
  const show = (...ids: string[]) => {
    const list = {
      directory: "/tidewatch",
      activeSessionId: undefined,
      filters: DEFAULT_SESSION_FILTER,
      actions: undefined,
    };
    root.render(wrap(<RecentSessionList {...list} catalog={catalogOf(ids)} onSelect={undefined} />));
  };
  const shown = () => [...place.querySelectorAll(".sitem-title-text")].map(({ textContent }) => textContent);
  const menu = () => document.querySelector("[role='menu']");
  show("a", "b", "c");
  await expect.poll(shown).toEqual(["c", "b", "a"]);
  const triggers = place.querySelectorAll("[data-testid='session-actions']");
  await userEvent.click(triggers[2] as Element);
  await expect.poll(menu).not.toBeNull();
  flushSync(() => show("a", "b", "c", "d"));
  expect([shown(), menu()?.isConnected]).toEqual([["c", "b", "a"], true]);
  await userEvent.keyboard("{Escape}");
  await expect.poll(shown).toEqual(["d", "c", "b"]);
});
