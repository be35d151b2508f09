import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { testStorage } from "../../../test/storage";
import { createThreadWorld, sessionRecord } from "../../../test/thread";
import { updateRecentSessionUsage } from "../../session/lists/recentUsage";
import { useRecentRows } from "./useRecentRows";

const OTHER = "/harbor-map";
const session = { ...sessionRecord("ses_known"), directory: OTHER };
const CATALOG = {
  rows: [{ directory: OTHER, projectName: "harbor-map", session, activity: 1 }],
  sources: [{ directory: OTHER, sessions: [session] }],
  ...{ directories: [OTHER], loading: false, loaded: 1, awaited: [], errors: [], revision: 1 },
};

function Times() {
  return useRecentRows(CATALOG).rows.map(({ interactionTime }) => interactionTime);
}

test("an event in a project that isn't open leaves the times of its conversations", async () => {
  vi.stubGlobal("localStorage", testStorage());
  const times = { requests: [["msg_1", 1000]], responses: [["msg_2", 1000, 9000]] } as const;
  updateRecentSessionUsage(localStorage, OTHER, [[session.id, times]]);
  const { runtime, wrap, dispose } = createThreadWorld({ entries: [] });
  const place = document.createElement("div");
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    dispose();
    vi.unstubAllGlobals();
  });
  const info = { ...sessionRecord("ses_new"), directory: OTHER };
  runtime.actions.dispatch({ directory: OTHER, payload: { type: "session.updated", properties: { info } } });
  root.render(wrap(<Times />));
  await expect.poll(() => place.textContent).toBe("9000");
});
