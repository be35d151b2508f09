import { expect, test, vi } from "vitest";
import { createStore, perOwner, withFields } from "./store";

test("listeners hear of a new snapshot only, and find it frozen", () => {
  const store = createStore({ count: 0 });
  const listener = vi.fn();
  const stop = store.subscribe(listener);
  store.update((current) => current);
  expect(listener).not.toHaveBeenCalled();
  store.update(({ count }) => ({ count: count + 1 }));
  expect(listener).toHaveBeenCalledTimes(1);
  expect(Object.isFrozen(store.getSnapshot())).toBe(true);
  store.update(withFields({ count: 1 }));
  expect(listener).toHaveBeenCalledTimes(1);
  stop();
  store.set({ count: 5 });
  expect(listener).toHaveBeenCalledTimes(1);
});

test("each owner has one value, made once", () => {
  const make = vi.fn(() => undefined);
  const ownValue = perOwner(make);
  const owner = {};
  ownValue(owner);
  ownValue(owner);
  ownValue({});
  expect(make).toHaveBeenCalledTimes(2);
});
