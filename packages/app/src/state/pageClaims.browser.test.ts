import { expect, it } from "vitest";
import { createPageClaims } from "./pageClaims";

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
