import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { testClock } from "../../../test/clock";
import { testEngine, testStream } from "../../../test/engine";
import { TEST_RUNTIME_PARTS } from "../../../test/runtimeParts";
import { TestWindow } from "../../../test/TestWindow";
import { createOstrelRuntime } from "../../connection/createOstrelRuntime";
import { WorkspaceScopeNotice } from "./WorkspaceScopeNotice";

test("stays when the window goes from the home view to the workspace", async () => {
  const engine = testEngine(
    [
      { get: "/global/event", stream: testStream() },
      { get: "/project/current", reply: { workspaceScope: { directory: "/home/me", oversized: true } } },
    ],
    testClock(),
  );
  vi.stubGlobal("fetch", engine.fetch);
  const runtime = createOstrelRuntime({ ...TEST_RUNTIME_PARTS, baseUrl: engine.baseUrl });
  const host = document.createElement("div");
  document.body.append(host);
  const root = createRoot(host);
  onTestFinished(() => {
    root.unmount();
    host.remove();
    runtime.dispose();
    vi.unstubAllGlobals();
  });
  const show = (view: string) =>
    root.render(
      <TestWindow runtime={runtime} directory="/home/me">
        <main key={view} data-view={view}>
          <WorkspaceScopeNotice directory="/home/me" />
        </main>
      </TestWindow>,
    );
  const button = (view: string) => host.querySelector<HTMLElement>(`[data-view="${view}"] button`);

  show("home");
  await expect.poll(() => button("home")).not.toBeNull();
  show("work");
  await expect.poll(() => button("work")).not.toBeNull();
  button("work")?.click();
  await expect.poll(() => button("work")).toBeNull();
});
