import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, it, vi } from "vitest";
import { fakeShell } from "../../test/fake-shell";

const steps = vi.hoisted((): string[] => []);
vi.mock("./boot", () => ({ startHost: () => steps.push("host") }));
vi.mock("@ostrel/shell/open", () => ({
  async openShell() {
    const shell = fakeShell({ packaged: true });
    const step = (name: string) => async () => {
      await nextTurn();
      return steps.push(name) > 0;
    };
    Object.assign(shell.app, {
      setDataFolder: () => steps.push("data folder"),
      lock: step("lock"),
      takeProfile: step("profile"),
    });
    return shell;
  },
}));

it("knows all its folders when the module has loaded, since Electron is ready right after", async () => {
  await import("./main");
  expect(steps).toEqual(["data folder", "lock", "profile", "host"]);
});
