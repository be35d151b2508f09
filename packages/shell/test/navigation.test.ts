import { expect, it } from "vitest";
import type { Session } from "../src/chromium/browser";
import { createEmitter } from "../src/chromium/emitter";
import { createNavigation } from "../src/chromium/navigation";

it("loads again what a reload of the blank first document has replaced", async () => {
  const answers = ["net::ERR_ABORTED", "net::ERR_FILE_NOT_FOUND"];
  const session = { send: async () => ({ errorText: answers.shift() }) } as unknown as Session;
  const navigation = createNavigation({
    application: true,
    loopbackName: undefined,
    session: Promise.resolve(session),
    events: createEmitter(),
  });
  await expect(navigation.load("file:///index.html")).rejects.toThrow("ERR_FILE_NOT_FOUND");
  expect(answers).toEqual([]);
});
