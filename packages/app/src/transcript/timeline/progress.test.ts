import { expect, test } from "vitest";
import { answerMessage, userMessage } from "../../../test/records";
import {
  findWorkingTurnID,
  type PresentationInput,
  type PresentationState,
  resolvePresentationRunning,
} from "./progress";

const TURN = { sessionID: "ses_1", turnID: "msg_u", hasLivePart: false, error: false, pausePresentation: false };

function play(steps: readonly (Partial<PresentationInput> & { readonly now: number })[]): boolean[] {
  let state: PresentationState | undefined;
  return steps.map((step) => {
    const result = resolvePresentationRunning(state, { ...TURN, busy: false, ...step });
    state = result.state;
    return result.running;
  });
}

test.each([
  ["a pause between two steps doesn't show", [{ now: 0, busy: true }, { now: 10 }, { now: 1509 }], [true, true, true]],
  ["a turn ends when the pause lasts", [{ now: 0, busy: true }, { now: 10 }, { now: 1510 }], [true, true, false]],
  [
    "an error ends it at once",
    [
      { now: 0, busy: true },
      { now: 10, error: true },
    ],
    [true, false],
  ],
  ["a turn that never ran doesn't start by itself", [{ now: 0 }, { now: 10, hasLivePart: true }], [false, false]],
  [
    "another turn starts anew",
    [
      { now: 0, busy: true },
      { now: 10, turnID: "msg_v" },
    ],
    [true, false],
  ],
])("%s", (_, steps, expected) => expect(play(steps)).toEqual(expected));

test("the agent is at the turn whose answer is open, whatever waits behind it", () => {
  const prompts = [userMessage("msg_u", 1), userMessage("msg_v", 3)];
  const answer = answerMessage("msg_a", 2);
  const { finish: _, ...open } = { ...answer, time: { created: 2 } };
  expect(findWorkingTurnID([...prompts, open])).toBe("msg_u");
  expect(findWorkingTurnID([...prompts, { ...answer, finish: "tool-calls" }])).toBe("msg_u");
  expect(findWorkingTurnID([...prompts, answer])).toBeUndefined();
});
