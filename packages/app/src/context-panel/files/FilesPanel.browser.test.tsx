import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { userEvent } from "vitest/browser";
import type { EngineAnswer } from "../../../test/engine";
import { createThreadWorld, DIRECTORY as directory } from "../../../test/thread";
import { FilesPanel } from "./FilesPanel";

function openWorld(answers: readonly EngineAnswer[]) {
  const place = document.body.appendChild(document.createElement("div"));
  const world = createThreadWorld({ entries: [], answers });
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
    world.dispose();
  });
  return { place, world, root };
}

const entryOf = (path: string, type = "file") => ({ name: path.replace(/.*\//, ""), path, absolute: path, type });

test("the open list gets new files, and outlasts a read that fails", async () => {
  const names = ["a.ts"];
  let shownAfterFailure: string | undefined;
  const { place, world, root } = openWorld([
    { get: "/file", reply: () => names.map((name) => entryOf(name)), times: 2 },
    { get: "/file", status: 503, times: 1 },
    {
      get: "/file",
      status: 404,
      reply() {
        shownAfterFailure = place.textContent;
        return {};
      },
    },
  ]);
  const reads = () => world.engine.requests.filter(({ path }) => path.startsWith("/file?")).length;
  const change = () => world.send("file.watcher.updated", { file: `${directory}/b.ts` });

  root.render(world.wrap(<FilesPanel directory={directory} onPreview={() => {}} />));
  await expect.poll(() => place.textContent).toContain("a.ts");
  names.push("b.ts");
  change();
  await expect.poll(() => place.textContent).toContain("b.ts");
  // Not every engine tells which files a command has written.
  world.send("session.status", { sessionID: "ses_other", status: { type: "idle" } });
  await expect.poll(reads).toBe(3);
  change();
  await expect.poll(() => place.querySelector('[role="alert"]')).not.toBeNull();
  expect(shownAfterFailure).toContain("b.ts");
});

test("a double click on a folder opens no file in it, and the folder is still on show when the panel comes back", async () => {
  const { place, world, root } = openWorld([
    { get: "/file", reply: () => [entryOf("src", "directory")], times: 1 },
    { get: "/file", reply: () => [entryOf("src/a2.ts"), entryOf("src/a10.ts")] },
  ]);
  const opened: string[] = [];
  const panel = world.wrap(<FilesPanel directory={directory} onPreview={(path) => opened.push(path)} />);
  const find = (name: string) => place.querySelector<HTMLElement>(`[title="${name}"]`);
  root.render(panel);
  await expect.poll(() => find("src")).not.toBeNull();
  find("src")?.click();
  await expect.poll(() => find("a2.ts")).not.toBeNull();
  find("a2.ts")?.dispatchEvent(new MouseEvent("click", { bubbles: true, detail: 2 }));
  expect(opened).toEqual([]);

  root.render(null);
  await expect.poll(() => place.textContent).toBe("");
  root.render(panel);
  await expect.poll(() => place.textContent).toMatch(/src.*a2\.ts.*a10\.ts/);
  expect(place.querySelector('[aria-current="location"]')?.textContent).toBe("src");
});

test("a file whose name comes from a Mac is found by its accents", async () => {
  const entries = [entryOf("Übung.py".normalize("NFD")), entryOf("Notes.py")];
  const { place, world, root } = openWorld([{ get: "/file", reply: entries }]);
  root.render(world.wrap(<FilesPanel directory={directory} onPreview={() => {}} />));
  await expect.poll(() => place.textContent).toContain("Notes.py");
  await userEvent.fill(place.querySelector("input") ?? place, "üb");
  await expect.poll(() => place.textContent).not.toContain("Notes.py");
  expect(place.textContent?.normalize()).toContain("Übung.py");
});
