import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { userEvent } from "vitest/browser";
import { createThreadWorld, sessionRecord } from "../../../test/thread";
import { DEFAULT_SESSION_FILTER } from "../../session/lists/catalogue";
import { storedSessionKey } from "../../util/ids";
import { RecentSessionList } from "./RecentSessionList";

/** Conversations that were made one after the other; "/map a" is one of the project "/map". Others are still read. */
function catalogOf(names: readonly string[]) {
  const rows = names.map((name, index) => {
    const [directory = "", id = ""] = name.split(" ");
    const time = { created: index + 1, updated: index + 1 };
    const session = { ...sessionRecord(id), directory, title: id, time };
    return { directory, projectName: directory.slice(1), session, activity: 1 };
  });
  const directories = [...new Set(rows.map(({ directory }) => directory))].sort();
  const sources = directories.map((directory) => ({
    directory,
    sessions: rows.filter((row) => row.directory === directory).map(({ session }) => session),
  }));
  return { rows, sources, directories, loading: true, loaded: 1, awaited: [], errors: [], revision: 1 };
}

function openList() {
  const { wrap, dispose } = createThreadWorld({ entries: [] });
  const place = document.createElement("div");
  place.className = "project-rail";
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
    dispose();
  });
  const show = (...names: string[]) => {
    const list = {
      directory: "/tidewatch",
      activeSessionId: undefined,
      filters: DEFAULT_SESSION_FILTER,
      actions: undefined,
    };
    root.render(wrap(<RecentSessionList {...list} catalog={catalogOf(names)} onSelect={undefined} />));
  };
  const shown = () => [...place.querySelectorAll(".sitem-title-text")].map(({ textContent }) => textContent).join(" ");
  const openMenu = async (index: number) => {
    await userEvent.click(place.querySelectorAll("[data-testid='session-actions']")[index] as Element);
    await expect.poll(menu).not.toBeNull();
  };
  const top = (directory: string) => place.querySelector(`[data-dir="${directory}"]`)?.getBoundingClientRect().top ?? 0;
  return { show, shown, openMenu, top };
}
const menu = () => document.querySelector("[role='menu']");

test("the newest conversations stay as they are while the menu of one is open", async () => {
  const { show, shown, openMenu } = openList();
  show("/map a", "/map b", "/map c");
  await expect.poll(shown).toBe("c b a");
  await openMenu(2);
  flushSync(() => show("/map a", "/map b", "/map c", "/map d"));
  expect([shown(), menu()?.isConnected]).toEqual(["c b a", true]);
  await userEvent.keyboard("{Escape}");
  await expect.poll(shown).toBe("d c b");
});

test("projects keep their places while conversations are deleted, until the pointer has left the list", async () => {
  const { show, shown, openMenu, top } = openList();
  const elsewhere = document.body.appendChild(document.createElement("button"));
  // The one that will be deleted also stands among the recent ones, and so will the new one.
  const requests = [["msg_1", Date.now()]];
  const usage = [storedSessionKey("/map", "m2"), storedSessionKey("/sea", "s2")].map((key) => [key, { requests }]);
  localStorage.setItem("ostrel.recentSessionUsage.v1", JSON.stringify(usage));
  onTestFinished(() => {
    elsewhere.remove();
    localStorage.clear();
  });
  show("/map m1", "/log l1", "/sea s1", "/log l2", "/map m2");
  await expect.poll(shown).toBe("m2 m2 m1 l2 l1 s1");
  const before = top("/map");
  await openMenu(1);
  expect(shown()).toBe("m2 m2 m1 l2 l1 s1");
  await userEvent.keyboard("{Escape}");
  // Meanwhile the last project gets a new one.
  show("/map m1", "/log l1", "/sea s1", "/log l2", "/sea s2");
  await expect.poll(shown).toBe("m1 l2 l1 s2 s1");
  expect(top("/map")).toBe(before);
  await userEvent.hover(elsewhere);
  await expect.poll(shown).toBe("s2 s2 s1 l2 l1 m1");
  expect(top("/sea")).toBe(before);
});
