import { request as httpRequest } from "node:http";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type StandIn, startEngine } from "./standin";
import { makeFolder } from "./workspace";

let guarded: StandIn;
let open: StandIn;

beforeAll(async () => {
  [guarded, open] = await Promise.all([startEngine({ password: "päss" }), startEngine({ password: "" })]);
});
afterAll(() => Promise.all([guarded.stop(), open.stop()]));

/** The status for a request with exactly these headers; `fetch` would not send a false `Host`. */
function statusOf(engine: StandIn, path: string, headers: Record<string, string>, method = "GET"): Promise<number> {
  return new Promise((resolve, reject) => {
    const request = httpRequest(engine.url + path, { headers, method }, (response) => {
      response.resume();
      resolve(response.statusCode ?? 0);
    });
    request.on("error", reject).end();
  });
}

const basic = (login: string) => ({ authorization: `Basic ${Buffer.from(login).toString("base64")}` });

test.each([
  [{}, 401],
  [basic("orvane:wrong"), 401],
  [basic("other:päss"), 401],
  [basic("orvane:päss"), 200],
  [{ ...basic("orvane:päss"), origin: "https://example.com" }, 200],
])("with a password only the right login is served: %j", async (headers, status) => {
  expect(await statusOf(guarded, "/global/health", headers)).toBe(status);
  expect(await statusOf(guarded, "/test/log", headers)).toBe(status);
});

test("a password in the address counts for terminals only", async () => {
  expect(await statusOf(guarded, `/global/health?password=${encodeURIComponent("päss")}`, {})).toBe(401);
});

test.each([
  [{}, 200],
  [{ origin: "file://" }, 200],
  [{ origin: "http://localhost:5173" }, 200],
  [{ origin: "http://127.0.0.1:80" }, 200],
  [{ origin: "http://ostrel.localhost" }, 200],
  [{ origin: "null" }, 403],
  [{ origin: "https://example.com" }, 403],
  [{ origin: "http://localhost.example.com" }, 403],
  [{ origin: "http://127.0.0.1.example.com" }, 403],
  [{ host: "example.com" }, 403],
  [{ host: "ostrel.localhost:99" }, 200],
])("without a password only local pages are served: %j", async (headers, status) => {
  expect(await statusOf(open, "/global/health", headers)).toBe(status);
  expect(await statusOf(open, "/session", headers, "OPTIONS")).toBe(status === 200 ? 204 : status);
});

test("pages of other origins may ask without login what is allowed", async () => {
  const response = await fetch(`${guarded.url}/session`, { method: "OPTIONS" });
  expect(response.status).toBe(204);
  expect(response.headers.get("access-control-allow-headers")).toContain("x-orvane-directory");
  expect(response.headers.get("access-control-allow-methods")).toContain("PATCH");
});

test("the sign-in page needs no login, and only its own address signs in", async () => {
  await guarded.request("POST", "/auth/logout", { body: {} });
  expect(await guarded.request("GET", "/auth/status")).toEqual({ status: "missing" });
  expect((await fetch(`${guarded.url}/sign-in/guessed`)).status).toBe(404);
  const { url, attemptId } = await guarded.request<{ url: string; attemptId: string }>("POST", "/auth/login/attempt");
  const exchange = () => guarded.request("GET", `/auth/login/exchange/${attemptId}`);
  expect(await exchange()).toEqual({ status: "pending" });
  expect((await fetch(url)).status).toBe(200);
  expect(await exchange()).toMatchObject({ status: "ready" });
  expect(await guarded.request("GET", "/auth/status")).toMatchObject({ status: "ready" });
});

test("failures are whole JSON within the characters that clients read", async () => {
  const response = await guarded.fetch("POST", `/session/${"x".repeat(2_000)}/command`, {
    directory: makeFolder(),
    body: {},
  });
  expect(response.status).toBe(404);
  expect(await response.json()).toEqual({ message: "Session not found" });
  const { id } = await guarded.request<{ id: string }>("POST", "/session", { directory: makeFolder(), body: {} });
  const long = await guarded.fetch("POST", `/session/${id}/command`, { body: { command: `"ü${"\\".repeat(1_000)}` } });
  const text = await long.text();
  expect(text.length).toBeLessThanOrEqual(400);
  expect(JSON.parse(text).message).toContain("There is no command");
});
