import { expect, test, vi } from "vitest";
import { settle } from "../../../test/clock";
import { testPage } from "../../../test/page";
import { testStorage } from "../../../test/storage";
import type { PageClaims } from "../../state/pageClaims";
import type { DatabaseTable } from "../../state/pageDatabase";
import { createDraftFiles } from "./draftFiles";

const fileOf = (id: string) => ({ id, name: `${id}.png`, mime: "image/png", url: "data:image/png;base64,AA==" });

function createTable() {
  const records = new Map<string, unknown>();
  const table: DatabaseTable = {
    read: async (key) => records.get(key),
    write: async (key, value) => void records.set(key, value),
    remove: async (key) => void records.delete(key),
    keys: async () => [...records.keys()],
  };
  return { records, table };
}

test("another window hears at once that files are gone, and again if its answer may have gone with them", async () => {
  const { storage } = testPage();
  vi.stubGlobal("sessionStorage", testStorage());
  const { table } = createTable();
  let finish = () => {};
  const remove = () =>
    new Promise<void>((resolve) => {
      finish = resolve;
    });
  const files = createDraftFiles(undefined, { ...table, remove });
  files.write("draft", [fileOf("ebb")]);
  await files.read("draft");
  const [key = ""] = Object.keys(storage.content);
  files.write("draft", []);
  expect(storage.content).toEqual({});
  await settle();
  storage.write(key, "answer");
  finish();
  await expect.poll(() => storage.content).toEqual({});
});

test("a window's own copies go when it is closed, and no sooner", async () => {
  testPage();
  const { records, table } = createTable();
  const closings = new Map<string, (release: () => void) => void>();
  const claims: PageClaims = {
    claim: async () => () => {},
    inherit: (name) => new Promise((resolve) => closings.set(name, resolve)),
  };
  const openWindow = () => {
    vi.stubGlobal("sessionStorage", testStorage());
    return createDraftFiles(claims, table);
  };

  const first = openWindow();
  first.keepApart("draft", [fileOf("ebb")]);
  await first.read("draft");
  const [closed = ""] = [...records.keys()].filter((key) => key.endsWith(" draft"));
  const second = openWindow();
  second.keepApart("draft", [fileOf("flood")]);
  await expect.poll(() => closings.size).toBe(1);
  expect(records.get(closed)).toEqual([fileOf("ebb")]);
  for (const close of closings.values()) close(() => {});
  await expect.poll(() => records.has(closed)).toBe(false);
  expect(await second.read("draft")).toEqual([fileOf("flood")]);
});
