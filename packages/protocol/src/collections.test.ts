import { expect, test } from "vitest";
import { createEmitter, createLruCache, LimitedMap } from "./collections";

test("the cache drops the least used, the map the oldest inserted", () => {
  const cache = createLruCache<string, number>({ entries: 2 });
  const map = new LimitedMap<string, number>(2);
  for (const store of [cache, map]) {
    store.set("a", 1);
    store.set("b", 2);
    store.get("a");
    store.set("c", 3);
  }
  expect(cache.entries().map(([key]) => key)).toEqual(["a", "c"]);
  expect([...map.keys()]).toEqual(["b", "c"]);
});

test("weight and age have caps too", () => {
  let now = 0;
  const cache = createLruCache<string, string>({
    entries: 10,
    weight: 10,
    weigh: (value) => value.length,
    maxAge: 100,
    now: () => now,
  });
  cache.set("a", "12345");
  cache.set("b", "12345");
  cache.set("c", "1");
  expect([cache.has("a"), cache.has("b"), cache.weight]).toEqual([false, true, 6]);
  cache.set("b", "too long for this cache");
  expect([cache.has("b"), cache.weight]).toEqual([false, 1]);
  now = 100;
  expect(cache.get("c")).toBeUndefined();
  expect([cache.size, cache.weight]).toEqual([0, 0]);
});

test("listeners are called in order; one may fail, leave or come during a call", () => {
  const errors: unknown[] = [];
  const calls: string[] = [];
  const emitter = createEmitter<string>((error) => errors.push(error));
  emitter.on(() => {
    throw "bad";
  });
  emitter.on((event) => {
    calls.push(`first ${event}`);
    stopSecond();
    emitter.on(() => calls.push("new"));
  });
  const stopSecond = emitter.on(() => calls.push("second"));
  emitter.emit("x");
  expect(calls).toEqual(["first x"]);
  expect(errors).toEqual(["bad"]);
});
