import { expect, test } from "vitest";
import { createPendingSessionSelection } from "./pendingSessionSelection";

test("the result waits for both the switch and the selection, in either order", async () => {
  for (const order of ["selection first", "switch first"]) {
    const pending = createPendingSessionSelection();
    const { owner, result } = pending.begin("/a", "ses_1");
    if (order === "switch first") pending.completeSwitch(owner, true);
    expect(pending.take("/b")).toBeUndefined();
    expect(pending.take("/a")).toEqual({ owner, sessionID: "ses_1" });
    expect(pending.take("/a")).toBeUndefined();
    pending.confirmSelection(owner, true);
    if (order === "selection first") pending.completeSwitch(owner, true);
    expect(await result, order).toBe(true);
    expect(pending.cancelLatest()).toBe(false);
  }
});

test("a request fails with its switch, with its selection, or when a newer one comes", async () => {
  const pending = createPendingSessionSelection();
  const overtaken = pending.begin("/a", "ses_1");
  const refused = pending.begin("/a", "ses_2");
  expect(pending.completeSwitch(overtaken.owner, true)).toBe(false);
  expect(await overtaken.result).toBe(false);
  const taken = pending.take("/a");
  if (taken) pending.confirmSelection(taken.owner, false);
  expect(await refused.result).toBe(false);

  const unreached = pending.begin("/a", "ses_3");
  pending.take("/a");
  pending.confirmSelection(unreached.owner, true);
  pending.completeSwitch(unreached.owner, false);
  expect(await unreached.result).toBe(false);

  const other = pending.begin("/a", "ses_4");
  expect(pending.cancelLatestIfMatches("/a", "ses_5")).toBe(false);
  expect(pending.cancelLatestIfMatches("/a", "ses_4")).toBe(true);
  expect(await other.result).toBe(false);
});
