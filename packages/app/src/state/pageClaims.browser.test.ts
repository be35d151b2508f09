import { expect, it, onTestFinished, vi } from "vitest";
import { createPageClaims, RELOAD_MS } from "./pageClaims";

it("gives a name to one holder at a time, and to a waiting one once it is free", async () => {
  const claims = createPageClaims();
  const name = crypto.randomUUID();
  const release = await claims?.claim(name);
  expect(release).toBeTypeOf("function");
  expect(await claims?.claim(name)).toBeUndefined();
  expect(await claims?.claim(name, 20)).toBeUndefined();
  const waiting = claims?.claim(name, 5000);
  release?.();
  expect(await waiting).toBeTypeOf("function");
});

it("leaves a name to the page that reloads, and gives it to another one when nobody comes back", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => {
    vi.useRealTimers();
  });
  const claims = createPageClaims();
  const name = crypto.randomUUID();
  const release = await claims?.claim(name);
  let heritage: unknown;
  claims?.inherit(name).then((given) => {
    heritage = given;
  });
  release?.();
  const again = await claims?.claim(name, 1_000);
  await vi.advanceTimersByTimeAsync(RELOAD_MS);
  expect([typeof again, heritage]).toEqual(["function", undefined]);
  again?.();
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(RELOAD_MS);
    expect(heritage).toBeTypeOf("function");
  }, 60_000);
});
