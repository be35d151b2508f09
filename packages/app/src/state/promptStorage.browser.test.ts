import { expect, onTestFinished, test, vi } from "vitest";
import { inTurn, openTable } from "./pageDatabase";
import { catchUp, copyStorage, promptStorage, writeAgain } from "./promptStorage";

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

test("what was missed comes back once, also when the clock was ahead", async () => {
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 3_600_000);
  promptStorage.setItem("draft", "a prompt");
  await inTurn(async () => {});
  promptStorage.setItem("queue", "");
  await inTurn(async () => {});
  clock.mockRestore();
  localStorage.clear();
  await catchUp();

  // It is sent.
  promptStorage.removeItem("draft");
  promptStorage.setItem("queue", "a prompt");
  await inTurn(async () => {});
  await catchUp();
  expect([localStorage.getItem("draft"), localStorage.getItem("queue")]).toEqual([null, "a prompt"]);
});

const table = openTable("ostrel.prompt-changes.v1", "changes");

async function forgetAll() {
  localStorage.clear();
  sessionStorage.clear();
  for (const name of await table.keys()) await table.remove(name);
}

test("what was sent or deleted doesn't come back with a copy, neither from the copy nor from the storage", async () => {
  onTestFinished(forgetAll);
  promptStorage.setItem("draft", "sent later");
  promptStorage.setItem("other", "deleted before");
  await inTurn(async () => {});
  const onDisk = { ...localStorage };
  promptStorage.removeItem("other");
  await inTurn(async () => {});
  await table.remove("other"); // refused by a full disk
  await copyStorage();
  promptStorage.removeItem("draft");
  await inTurn(async () => {});

  // A window opens later, and the copy stays the last one.
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 60_000);
  await catchUp();
  clock.mockRestore();
  localStorage.clear();
  Object.assign(localStorage, onDisk);
  await new Promise<void>((reload) => {
    catchUp(reload);
  });
  expect([localStorage.getItem("draft"), localStorage.getItem("other")]).toEqual([null, null]);
});

test("what a full disk has refused changes again once there is room, so that the browser writes it", async () => {
  onTestFinished(forgetAll);
  localStorage.setItem("theme", "dark");
  promptStorage.setItem("draft", "half a prompt");
  await inTurn(async () => {});
  const full = vi.spyOn(IDBObjectStore.prototype, "put").mockImplementation(() => {
    throw new DOMException("Full", "QuotaExceededError");
  });
  onTestFinished(() => full.mockRestore());
  promptStorage.removeItem("draft");
  const isStillFull = () =>
    writeAgain().then(
      () => false,
      () => true,
    );
  await expect.poll(isStillFull).toBe(true);
  full.mockRestore();

  const frame = document.createElement("iframe");
  document.body.append(frame);
  onTestFinished(() => frame.remove());
  const changed = new Set<string | null>();
  frame.contentWindow?.addEventListener("storage", ({ key }) => changed.add(key));
  await writeAgain();
  await expect.poll(() => [...changed]).toEqual(expect.arrayContaining(["theme", "draft"]));
  expect([localStorage.getItem("theme"), localStorage.getItem("draft")]).toEqual(["dark", null]);
});

test.each(["emptied", "left as it was before"])(
  "a storage that a full disk has %s gets back what it held before anything reads it",
  async (harm) => {
    onTestFinished(forgetAll);
    localStorage.setItem("theme", "white");
    promptStorage.setItem("draft", "h");
    const onDisk = harm === "emptied" ? {} : { ...localStorage };
    localStorage.setItem("theme", "dark");
    await copyStorage();
    promptStorage.setItem("draft", "half a prompt");
    await inTurn(async () => {});
    localStorage.clear();
    Object.assign(localStorage, onDisk);

    await new Promise<void>((reload) => {
      catchUp(reload);
    });
    expect([localStorage.getItem("theme"), localStorage.getItem("draft")]).toEqual(["dark", "half a prompt"]);

    // The next start finds nothing newer.
    sessionStorage.clear();
    await catchUp();
  },
);
