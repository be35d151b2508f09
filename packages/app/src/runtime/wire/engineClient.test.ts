import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { type EngineAnswer, testEngine } from "../../../test/engine";
import { createEngineClient, readContentForView } from "./engineClient";
import { wrapFetch } from "./transport";

const client = (...answers: EngineAnswer[]) => {
  const engine = testEngine(answers, testClock());
  return { engine, api: createEngineClient(engine) };
};

test("requests name the workspace and encode what comes from outside", async () => {
  const { engine, api } = client(
    { get: "/find/file", reply: [] },
    { delete: "/session/*" },
    { get: "/global/health", reply: {} },
  );
  await api.findFiles("/proj/数据", "a&b c");
  await api.deleteSession("/w", "ses/1");
  await api.health();
  expect(engine.requests.map(({ method, path, headers }) => [method, path, headers["x-orvane-directory"]])).toEqual([
    ["GET", "/find/file?query=a%26b%20c&limit=20", encodeURIComponent("/proj/数据")],
    ["DELETE", "/session/ses%2F1", "/w"],
    ["GET", "/global/health", undefined],
  ]);
});

test("a file whose name comes from a Mac is found as it is typed, and each file once", async () => {
  const files = ["plan für.md", "für.md".normalize("NFD")];
  const reply = ({ path }: { path: string }) => {
    const query = new URLSearchParams(path.split("?")[1]).get("query") ?? "";
    return files.filter((file) => file.includes(query));
  };
  const { api } = client({ get: "/find/file", reply });
  expect(await api.findFiles("/w", "für")).toEqual(files);
  expect(await api.findFiles("/w", "md")).toEqual(files);
});

test.each([
  ["reject", "  too risky ", { reply: "reject", message: "too risky" }],
  ["reject", "   ", { reply: "reject" }],
  ["once", "thanks", { reply: "once" }],
] as const)("a permission reply %s with the note %j", async (reply, note, body) => {
  const { engine, api } = client({ post: "/permission/*/reply", reply: true });
  await api.replyPermission("/w", "per_1", reply, note);
  expect(engine.requests[0]?.body).toEqual(body);
});

test("what the engine can is asked once for each connection", async () => {
  const health = { healthy: true, version: "1.0.0" };
  const { engine, api } = client(
    { get: "/global/health", reply: { ...health, healthy: "true" }, times: 1 },
    { get: "/global/health", reply: health, times: 1 },
    { get: "/global/health", reply: { ...health, capabilities: { delegationPreferences: { schemaVersion: 1 } } } },
  );
  await expect(api.delegationPreferencesSupported()).rejects.toThrow("Invalid Engine health response");
  expect(await api.delegationPreferencesSupported()).toBe(false);
  expect(await api.delegationPreferencesSupported()).toBe(false);
  expect(engine.requests).toHaveLength(2);
  const late = api.delegationPreferencesSupported();
  api.invalidateCapabilities();
  expect(await late).toBe(false);
  const old = api.delegationPreferencesSupported();
  api.invalidateCapabilities();
  await expect(old).rejects.toThrow("Engine connection changed during capability check");
  expect(await api.delegationPreferencesSupported()).toBe(true);
});

test("only files are read in their form for viewing", async () => {
  const engine = testEngine(
    [
      { get: "/file/content", reply: { content: "" } },
      { get: "/file", reply: [] },
    ],
    testClock(),
  );
  const api = createEngineClient(wrapFetch(engine, readContentForView(engine.baseUrl)));
  await api.fileContent("/w", "a b");
  await api.listFiles("/w", "");
  expect(engine.requests.map((request) => request.path)).toEqual([
    "/file/content?path=a+b&view=content",
    "/file?path=",
  ]);
});
