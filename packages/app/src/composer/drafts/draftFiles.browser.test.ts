import { expect, test } from "vitest";
import { openTable } from "../../state/pageDatabase";
import { createDraftFiles } from "./draftFiles";

const fileOf = (id: string) => ({ id, name: `${id}.png`, mime: "image/png", url: "data:image/png;base64,AA==" });

test("files are kept as long as a draft names them, and read once another window has written them", async () => {
  const open = () => openTable("test.draft-files", "drafts");
  const [ebb, flood] = [fileOf("ebb"), fileOf("flood")];
  await open().write('["/work","ses_1"]\nold', fileOf("old"));
  await open().write('["/work","ses_1"]\nflood', flood);
  const named = new Set(["ebb", "flood"]);
  const [first, second] = [0, 1].map(() => createDraftFiles((id) => named.has(id), open(), 500));
  first?.settle([ebb], []);
  expect(await second?.read(["ebb", "old", "flood"])).toEqual([ebb, flood]);
  named.delete("flood");
  second?.settle([], ["ebb", "flood"]);
  // The old draft may still come back.
  expect(await first?.read(["flood"])).toEqual([flood]);
  await expect.poll(() => first?.read(["ebb", "flood"])).toEqual([ebb]);
});
