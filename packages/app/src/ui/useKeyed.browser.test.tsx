import { Suspense, startTransition, use } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { useKeyed } from "./useKeyed";

const never = new Promise(() => {});
let rendered = "";

function View({ keys }: { readonly keys: readonly string[] }) {
  rendered = useKeyed(keys, () => keys.join());
  if (rendered === "waits") use(never);
  return rendered;
}

test("a value is that of its keys: with more or fewer of them, and after a render that React threw away", async () => {
  const host = document.createElement("div");
  const root = createRoot(host);
  onTestFinished(() => root.unmount());
  const show = (...keys: readonly string[]) =>
    root.render(
      <Suspense>
        <View keys={keys} />
      </Suspense>,
    );
  for (const keys of [["a"], ["a", "b"], ["a"]]) {
    show(...keys);
    await expect.poll(() => host.textContent).toBe(keys.join());
  }
  startTransition(() => show("waits"));
  await expect.poll(() => rendered).toBe("waits");
  show("a");
  await expect.poll(() => rendered).toBe("a");
  expect(host.textContent).toBe("a");
});
