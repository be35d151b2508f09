import { systemTimers } from "@ostrel/protocol/async";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { testEngine, testStream } from "../../../test/engine";
import { TEST_RUNTIME_PARTS } from "../../../test/runtimeParts";
import { createOstrelRuntime } from "../../connection/createOstrelRuntime";
import { RuntimeContext } from "../../runtime/provider/hooks";
import { useWorkspaceReferenceVerifier } from "./useWorkspaceReferenceVerifier";
import type { WorkspaceReferenceVerifier } from "./verifier";

const verifiers: WorkspaceReferenceVerifier[] = [];

function View({ made }: { readonly made: readonly string[] }) {
  const verifier = useWorkspaceReferenceVerifier("/work", made, "generation");
  if (verifiers.at(-1) !== verifier) verifiers.push(verifier);
  return null;
}

test("a change of files brings a new verifier that asks again; answers of the old one are stale", async () => {
  const entry = { name: "a.md", path: "a.md", absolute: "/work/a.md", type: "file" };
  const engine = testEngine(
    [
      { get: "/file", reply: [entry] },
      { get: "/find/file", reply: ["a.md"] },
      { get: "/global/event", stream: testStream() },
    ],
    systemTimers,
  );
  vi.stubGlobal("fetch", engine.fetch);
  const runtime = createOstrelRuntime({
    ...TEST_RUNTIME_PARTS,
    baseUrl: engine.baseUrl,
    workspaceEnabled: () => false,
    isWorkspaceActive: () => false,
  });
  const root = createRoot(document.createElement("div"));
  onTestFinished(() => {
    root.unmount();
    runtime.dispose();
    vi.unstubAllGlobals();
  });

  const draw = (made: readonly string[] = []) =>
    flushSync(() =>
      root.render(
        <RuntimeContext value={runtime}>
          <View made={made} />
        </RuntimeContext>,
      ),
    );
  const listings = () => engine.requests.filter(({ path }) => path.startsWith("/file")).length;

  draw();
  await expect.poll(() => runtime.sseState.get().state).toBe("connected");
  draw();
  verifiers.splice(0, verifiers.length - 1);
  const [first] = verifiers;
  expect(await first?.(["a.md"])).toEqual(new Map([["a.md", "/work/a.md"]]));
  draw();
  expect(verifiers.length).toBe(1);
  expect(listings()).toBe(1);

  // Known names stay known while the agent makes files.
  const files = new Map([["a.md", "/work/a.md"]]);
  const basis = first?.continuity.basis(files);
  draw(["/work/new.md"]);
  expect(verifiers.length).toBe(2);
  expect(verifiers.at(-1)?.continuity.basis(files)).toBe(basis);
  draw();

  verifiers.splice(0, verifiers.length - 1);
  runtime.store.update(() => {});
  await expect(first?.(["a.md"])).rejects.toThrow("stale");
  await expect.poll(() => verifiers.length).toBe(2);
  const second = verifiers.at(-1);
  expect(second?.continuity.answers).toBe(first?.continuity.answers);
  expect(second?.continuity.basis(files)).toBe(basis);
  await second?.(["a.md"]);
  expect(listings()).toBe(2);
});
