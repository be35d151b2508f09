import { expect, test } from "vitest";
import { openTable } from "../state/pageDatabase";
import { jsonBody, readPicture, shownAddress } from "./pictures";

const pictureOf = (bytes: Uint8Array<ArrayBuffer>) => new File([bytes], "a.png", { type: "image/png" });

test("a picture is shown, sent and stored as a file, and reads as it was", async () => {
  const url = await readPicture(pictureOf(crypto.getRandomValues(new Uint8Array(3000))));
  expect(url).toMatch(/^data:image\/png;base64,/);
  expect((await (await fetch(shownAddress(url))).blob()).size).toBe(3000);

  const value = { text: '看 "a"', parts: [{ url, previewUrl: url }, { url: "data:image/png;base64,AA==" }] };
  const body = jsonBody(value);
  expect(body).toBeInstanceOf(Blob);
  expect(await new Response(body).text()).toBe(JSON.stringify(value));

  const table = openTable("test.pictures", "values");
  await table.write("a", value);
  expect(await table.read("a")).toEqual(value);
});

test("of two pictures that differ in one dot none is taken for the other", async () => {
  const blank = new Uint8Array(3000);
  const urls = [await readPicture(pictureOf(blank)), await readPicture(pictureOf(blank.with(500, 1)))];
  expect(await new Response(jsonBody(urls)).text()).toBe(JSON.stringify(urls));
});

test("pictures are read in their order, whatever their size", async () => {
  const read: number[] = [];
  const sizes = [4_000_000, 3000];
  await Promise.all(
    sizes.map(async (size) => {
      await readPicture(pictureOf(new Uint8Array(size)));
      read.push(size);
    }),
  );
  expect(read).toEqual(sizes);
});

test("a picture's type comes from its bytes, whatever its name says", async () => {
  expect(await readPicture(pictureOf(new Uint8Array([0xff, 0xd8, 0xff, 0xe0])))).toMatch(/^data:image\/jpeg;/);
});
