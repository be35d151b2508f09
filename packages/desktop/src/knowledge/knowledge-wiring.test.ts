import { expect, it, vi } from "vitest";
import { hostEvents } from "../ipc/host-events";
import { createKnowledgeWiring, type KnowledgeCliBridge, type KnowledgeCliView } from "./knowledge-wiring";

function setUp() {
  const calls: string[] = [];
  const note =
    (name: string) =>
    async (...values: readonly unknown[]) =>
      void calls.push([name, ...values].join(" "));
  const bridge: KnowledgeCliBridge = {
    credential: note("credential"),
    projects: note("projects"),
    projectAccess: note("projectAccess"),
    workspaceStatus: note("workspaceStatus"),
    browse: note("browse"),
    publication: note("publication"),
    connect: note("connect"),
    dispose: note("dispose"),
    emergencyStopSync: () => void calls.push("emergency"),
  };
  let cli: KnowledgeCliView | undefined;
  const events = hostEvents();
  const sent: unknown[][] = [];
  const keeper = (name: string) => ({
    abort: (id: number) => void calls.push(`${name} abort ${id}`),
    release: (id: number) => void calls.push(`${name} release ${id}`),
    dispose: () => void calls.push(`${name} dispose`),
  });
  const wiring = createKnowledgeWiring({
    modules: {
      createKnowledgeCliBridge: vi.fn(() => bridge),
      createKnowledgeGlobalService(parts) {
        cli = parts.cli;
        return keeper("service");
      },
      knowledgeRequests: keeper("requests"),
      credentialRequests: keeper("credentials"),
    },
    trust: { broadcast: (...message) => sent.push(message) },
    events,
    dataFolder: "/data",
    getLaunch: async () => ({ kind: "bundled", cmd: "/orvane", args: [], cwd: "/" }),
  });
  return { wiring, calls, events, sent, cli: () => cli };
}

it("writes one after another, and a read sees the writes before it", async () => {
  const { wiring, calls, cli } = setUp();
  let finish = () => {};
  const slow = wiring.writeKnowledge(() => new Promise<void>((resolve) => (finish = resolve)));
  const failing = wiring.writeKnowledge(async () => {
    calls.push("second");
    throw new Error("refused");
  });
  const read = cli()?.projects("a");
  await cli()?.connect("b");
  const third = wiring.writeKnowledge(async () => calls.push("third"));
  expect(calls).toEqual(["connect b"]);
  finish();
  await expect(failing).rejects.toThrow("refused");
  await Promise.all([slow, read, third]);
  expect(calls.slice(0, 2)).toEqual(["connect b", "second"]);
  expect(calls.slice(2).sort()).toEqual(["projects a", "third"]);
});

it("ends with the host, and starts nothing afterwards", async () => {
  const { wiring, calls, cli } = setUp();
  wiring.emergencyStopSync();
  wiring.getKnowledgeCli();
  wiring.emergencyStopSync();
  await wiring.stopKnowledgeCli();
  expect(calls).toEqual(["emergency", "credentials dispose", "dispose"]);
  await expect(cli()?.browse()).rejects.toMatchObject({ code: "cancelled" });
  expect(wiring.hasKnowledgeCli()).toBe(false);
});

it("drops a page's work when the page or its workspace changes", () => {
  const { wiring, calls, events, sent } = setUp();
  events.emit("workspaceChanged", { pageId: 1, ends: ["context-menus"] });
  events.emit("workspaceChanged", { pageId: 1, ends: ["knowledge"] });
  events.emit("pageReleased", { pageId: 2, replaced: false });
  expect(calls).toEqual([
    "requests abort 1",
    "service release 1",
    "requests release 2",
    "credentials release 2",
    "service release 2",
  ]);
  wiring.broadcastKnowledge();
  expect(sent).toEqual([["ostrel:knowledge-changed", { kind: "configuration" }]]);
});
