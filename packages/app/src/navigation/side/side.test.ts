import { expect, test } from "vitest";
import { answerMessage, userMessage } from "../../../test/records";
import { resolveSessionModel } from "./CompactDialog";
import { defaultWindowRect, fitWindowRect, resizeWindowRect } from "./floatingWindow";

test("a window stays inside the page, however small that is", () => {
  expect(defaultWindowRect({ width: 1440, height: 900 })).toEqual({ x: 896, y: 64, width: 520, height: 620 });
  expect(defaultWindowRect({ width: 500, height: 400 })).toEqual({ x: 12, y: 12, width: 476, height: 376 });
  const rect = { x: 5000, y: -20, width: 400, height: 300 };
  expect(fitWindowRect(rect, { width: 1000, height: 800 })).toEqual({ x: 588, y: 12, width: 400, height: 300 });
  expect(resizeWindowRect({ ...rect, x: 12, y: 12 }, -900, 5000, { width: 1000, height: 800 })).toEqual({
    x: 12,
    y: 12,
    width: 360,
    height: 776,
  });
});

test("the summary is written by the chosen model, else by the one used last", () => {
  const model = { providerID: "p", modelID: "asked" };
  const messages = [userMessage("msg_1", 1, { model }), answerMessage("msg_2", 2, { providerID: "p", modelID: "did" })];
  expect(resolveSessionModel("p/chosen/one", messages)).toEqual({ providerID: "p", modelID: "chosen/one" });
  expect(resolveSessionModel("p/", messages)).toEqual(model);
  expect(resolveSessionModel(undefined, messages.slice(1))?.modelID).toBe("did");
  expect(resolveSessionModel(undefined, [])).toBeUndefined();
  const all = [{ id: "p", models: { left: { id: "left" } } }];
  const inventory = { connected: ["p"], default: { p: "left" }, all };
  expect(resolveSessionModel("p/gone", [], inventory)?.modelID).toBe("left");
});
