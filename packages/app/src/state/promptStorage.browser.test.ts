import { expect, test } from "vitest";
import { inTurn } from "./pageDatabase";
import { catchUp, promptStorage } from "./promptStorage";

test("a page that starts makes up for the changes that the storage on the disk has missed", async () => {
  promptStorage.setItem("draft", "half");
  promptStorage.setItem("queue", "");
  await inTurn(async () => {});
  const onDisk = { ...localStorage };
  promptStorage.setItem("draft", "half a prompt");
  promptStorage.removeItem("draft");
  promptStorage.setItem("queue", "half a prompt");

  // Another window that opens now has missed nothing, and takes nothing back.
  const opening = catchUp();
  promptStorage.setItem("queue", "a prompt");
  await opening;
  expect(localStorage.getItem("queue")).toBe("a prompt");

  await inTurn(async () => {});
  localStorage.clear();
  Object.assign(localStorage, onDisk);
  await catchUp();
  expect([localStorage.getItem("draft"), localStorage.getItem("queue")]).toEqual([null, "a prompt"]);
});
