import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { page } from "vitest/browser";
import { AssistantPartView } from "./AssistantPart";

test("a picture that the agent sends is fetched from elsewhere only when it is pressed", async () => {
  const place = document.createElement("div");
  document.body.append(place);
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
  });
  const own = "data:image/gif;base64,R0lGODlhAQABAAAAACw=";
  const addresses = [own, `${location.origin}/favicon.ico`, "//example.invalid/a.png", " data.example.invalid/b.png"];
  const show = (key: string) =>
    root.render(
      addresses.map((url, index) => {
        const part = {
          id: `prt_${index}`,
          sessionID: "s",
          messageID: "m",
          mime: "image/png",
          url,
          filename: `${index}`,
        };
        return (
          <AssistantPartView
            key={`${key}${part.id}`}
            view={{ type: "file", id: part.id, part: { ...part, type: "file" } }}
            directory="/work"
            active={false}
          />
        );
      }),
    );
  const shown = () => [...place.querySelectorAll("img[src]")].map((image) => image.getAttribute("src"));
  show("first");
  await expect.poll(shown).toEqual([own]);
  await page.getByRole("button", { name: "1" }).click();
  await expect.poll(shown).toEqual(addresses.slice(0, 2));
  // Drawn anew, like a row that comes back into view.
  show("again");
  await expect.poll(() => place.querySelectorAll("button").length).toBe(2);
  expect(shown()).toEqual(addresses.slice(0, 2));
});
