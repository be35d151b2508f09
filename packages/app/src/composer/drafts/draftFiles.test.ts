import { expect, test } from "vitest";
import type { DatabaseTable } from "../../state/pageDatabase";
import { createDraftFiles } from "./draftFiles";

const fileOf = (id: string) => ({ id, name: `${id}.png`, mime: "image/png", url: "data:image/png;base64,AA==" });

test("files are kept as long as a draft names them, though another window removes them just then", async () => {
  const [ebb, flood] = [fileOf("ebb"), fileOf("flood")];
  const records = new Map<string, unknown>([["draft\nold", fileOf("old")]]);
  const named = new Set(["ebb", "flood"]);
  let onRemove = () => {};
  const table: DatabaseTable = {
    read: async (key) => records.get(key),
    write: async (key, value) => void records.set(key, value),
    async remove(key) {
      onRemove();
      records.delete(key);
    },
    keys: async () => [...records.keys()],
  };
  const files = createDraftFiles((_draft, id) => named.has(id), table);
  files.settle("draft", [ebb, flood]);
  expect(await files.read("draft", ["ebb", "old", "flood"])).toEqual([ebb, flood]);
  named.clear();
  onRemove = () => named.add("ebb");
  files.settle("draft", [ebb, flood]);
  expect(await files.read("draft", ["ebb", "flood"])).toEqual([ebb]);
});
