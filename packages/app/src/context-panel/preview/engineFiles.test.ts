import { expect, test } from "vitest";
import { createEngineFiles } from "./engineFiles";

const read = (answer: Response, maxBytes = 1000) =>
  createEngineFiles({
    api: { listFiles: async () => [] },
    transport: { baseUrl: "http://engine", fetch: async () => answer },
  }).fileContent("/w", "a b.txt", maxBytes);

test("a file too large for any view isn't read to its end", async () => {
  let sent = 0;
  const endless = new ReadableStream<Uint8Array>({
    pull(stream) {
      sent += 1;
      stream.enqueue(new Uint8Array(400).fill(32));
    },
  });
  await expect(read(new Response(endless))).rejects.toThrow("preview.tooLarge");
  expect(sent).toBeLessThan(10);
  await expect(read(Response.json({}, { status: 413 }))).rejects.toThrow("preview.tooLarge");
});

test("an answer without content isn't taken for an empty file", async () => {
  await expect(read(Response.json({ content: "" }))).resolves.toEqual({ content: "" });
  await expect(read(Response.json([]))).rejects.toThrow("preview.loadFailed");
  await expect(read(Response.json({ error: "File not found" }, { status: 404 }))).rejects.toThrow("File not found");
});
