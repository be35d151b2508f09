import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { createThreadWorld, DIRECTORY as directory } from "../../../test/thread";
import { FilesPanel } from "./FilesPanel";

test("the open list gets new files, and outlasts a read that fails", async () => {
  const place = document.body.appendChild(document.createElement("div"));
  const names = ["a.ts"];
  let shownAfterFailure: string | undefined;
  const list = () => names.map((name) => ({ name, path: name, absolute: `${directory}/${name}`, type: "file" }));
  const world = createThreadWorld({
    entries: [],
    answers: [
      { get: "/file", reply: list, times: 2 },
      { get: "/file", status: 503, times: 1 },
      {
        get: "/file",
        status: 404,
        reply() {
          shownAfterFailure = place.textContent;
          return {};
        },
      },
    ],
  });
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
    world.dispose();
  });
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
