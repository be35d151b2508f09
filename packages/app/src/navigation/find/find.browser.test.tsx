import type { SessionInfo } from "@ostrel/protocol/engine";
import { type ReactNode, useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import "../../ui/tokens.css";
import "../../ui/base.css";
import { setLocale } from "../../i18n/translate";
import { createSessionCatalogLoader, DEFAULT_SESSION_FILTER } from "../../session/lists/catalogue";
import { Palette, type PaletteProps } from "./Palette";
import type { PaletteSession } from "./paletteRows";
import { SessionSearchDialog } from "./SessionSearchDialog";
import { ShortcutHelp } from "./ShortcutHelp";

let host: HTMLElement;
let root: Root;

beforeEach(() => {
  setLocale("en");
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
});
afterEach(() => {
  root.unmount();
  host.remove();
});

const all = (id: string) => [...document.querySelectorAll<HTMLElement>(`[data-testid="${id}"]`)];
const textsOf = (id: string) => all(id).map((element) => element.querySelector(".cut")?.textContent);

async function show(view: ReactNode, id: string): Promise<void> {
  root.render(view);
  await expect.poll(() => all(id).length).toBe(1);
  await expect.poll(() => document.activeElement?.tagName).toBe("INPUT");
}

const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;

test("the search shows conversations page by page, and the arrows lead on to the next page", async () => {
  const listed = (directory: string, count: number): SessionInfo[] =>
    Array.from({ length: count }, (_, index) => ({
      id: `ses_${directory.slice(1)}${index}`,
      slug: "",
      projectID: "",
      version: "",
      title: `Gauge ${index}`,
      directory,
      time: { created: minutesAgo(index), updated: minutesAgo(index) },
    }));
  const catalog = createSessionCatalogLoader(async (directory) => {
    if (directory === "/lost") throw new Error("gone");
    return listed(directory, directory === "/tidewatch" ? 90 : 5);
  });
  const onSelect = vi.fn();
  const onClose = vi.fn();
  const directories = ["/tidewatch", "/harbor-map", "/lost"];
  await show(
    <SessionSearchDialog
      catalog={catalog}
      titleOf={({ title }) => title}
      directories={directories}
      currentDirectory="/harbor-map"
      mode="code"
      filters={DEFAULT_SESSION_FILTER}
      onFiltersChange={() => {}}
      onSelect={onSelect}
      onClose={onClose}
    />,
    "session-search",
  );
  const status = () => all("session-search-status")[0]?.textContent;
  await expect.poll(status).toBe("95 conversations found");
  expect(document.querySelector(".search-errors")?.textContent).toContain("1 project could not be loaded.");
  expect(all("session-search-result")).toHaveLength(40);
  expect(all("session-search-more")[0]?.textContent).toContain("55");

  await userEvent.keyboard("{ArrowDown>39/}");
  expect(all("session-search-result")).toHaveLength(40);
  await userEvent.keyboard("{ArrowDown}");
  await expect.poll(() => all("session-search-result").length).toBe(80);

  await userEvent.selectOptions(document.querySelector("select") ?? host, "current");
  await expect.poll(status).toBe("5 conversations found");
  expect(document.querySelector(".search-errors")).toBeNull();
  await userEvent.fill(all("session-search-input")[0] ?? host, "gauge 3");
  await expect.poll(status).toBe("1 conversation found");
  await userEvent.keyboard("{Control>}{Enter}{/Control}");
  expect(onSelect).not.toHaveBeenCalled();
  await userEvent.keyboard("{Enter}");
  expect(onSelect).toHaveBeenCalledWith("/harbor-map", "ses_harbor-map3", "code");
  expect(onClose).toHaveBeenCalled();
});

function OpenPalette(props: Omit<PaletteProps, "onClose">) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button type="button" data-testid="opener" onClick={() => setOpen(true)}>
        Tools
      </button>
      {isOpen && <Palette {...props} onClose={() => setOpen(false)} />}
    </>
  );
}

test("the palette offers unread conversations first, and what it runs finds the focus where it was", async () => {
  const sessions = Array.from(
    { length: 20 },
    (_, index): PaletteSession => ({
      id: `ses_${index}`,
      directory: "/tidewatch",
      title: `${index % 2 ? "Read" : "New"} ${index}`,
      workspace: "tidewatch",
      updatedAt: minutesAgo(index),
      unread: index % 2 === 0,
    }),
  );
  const focused: (string | undefined)[] = [];
  const note = () => focused.push(document.activeElement?.getAttribute("data-testid") ?? undefined);
  const onSelectSession = vi.fn(note);
  const onAddWorkspace = vi.fn(note);
  root.render(
    <OpenPalette
      sessions={sessions}
      busy
      onNewSession={() => {}}
      onAddWorkspace={onAddWorkspace}
      onStop={() => {}}
      onSelectSession={onSelectSession}
    />,
  );
  await expect.poll(() => all("opener").length).toBe(1);
  const open = async () => {
    await userEvent.click(all("opener")[0] ?? host);
    await expect.poll(() => document.activeElement?.tagName).toBe("INPUT");
  };

  await open();
  expect(textsOf("palette-row")).toEqual(
    ["New 0", "New 2", "New 4", "New 6", "Read 1", "Read 3", "Read 5", "Read 7"].concat([
      "New conversation",
      "Stop current turn",
      "Add workspace…",
    ]),
  );
  await userEvent.keyboard("{ArrowDown}{Enter}");
  expect(onSelectSession).toHaveBeenCalledWith("/tidewatch", "ses_2");
  expect(all("palette")).toHaveLength(0);

  await open();
  await userEvent.keyboard("tidewatch");
  await expect.poll(() => all("palette-row").length).toBe(18);
  await userEvent.fill(all("palette-input")[0] ?? host, "add work");
  await expect.poll(() => textsOf("palette-row")).toEqual(["Add workspace…"]);
  await userEvent.keyboard("{Enter}");
  expect(onAddWorkspace).toHaveBeenCalledOnce();
  expect(focused).toEqual(["opener", "opener"]);

  // The Enter that opens it is held a moment longer.
  await userEvent.keyboard("{Enter>9/}");
  expect(all("palette")).toHaveLength(1);
  expect(onSelectSession).toHaveBeenCalledOnce();
});

test("in the palette the Enter that ends composed letters opens nothing", async () => {
  const onOpenMarket = vi.fn();
  const nothing = () => {};
  const others = { onAddWorkspace: nothing, onStop: nothing, onSelectSession: nothing, onClose: nothing };
  await show(<Palette sessions={[]} busy={false} onOpenMarket={onOpenMarket} {...others} />, "palette");
  await userEvent.keyboard("mcp");
  // On macOS such a key comes with its own name.
  const composed = new KeyboardEvent("keydown", { key: "Enter", isComposing: true, bubbles: true, cancelable: true });
  document.activeElement?.dispatchEvent(composed);
  expect(onOpenMarket).not.toHaveBeenCalled();
  await userEvent.keyboard("{Enter}");
  expect(onOpenMarket).toHaveBeenCalledWith("mcp");
});

test("the shortcut help finds keys however they are typed", async () => {
  root.render(<ShortcutHelp onClose={() => {}} />);
  await expect.poll(() => document.querySelectorAll(".shortcut-list > li").length).toBe(8);
  const field = document.querySelector<HTMLInputElement>(".search input");
  await userEvent.fill(field ?? host, "SHIFT + k");
  await expect.poll(() => document.querySelectorAll(".shortcut-list > li").length).toBe(1);
  await userEvent.click(document.querySelector(".search .btn") ?? host);
  await expect.poll(() => document.querySelectorAll(".shortcut-list > li").length).toBe(8);
  expect(document.activeElement).toBe(field);
});
