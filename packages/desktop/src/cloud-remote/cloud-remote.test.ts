import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import https from "node:https";
import type { AddressInfo, Server } from "node:net";
import path from "node:path";
import type { CloudStreamFrame } from "@ostrel/protocol/bridge";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { freshFolder } from "../../test/fake-shell";
import { createCloudRemoteService } from "./cloud-remote";
import { remoteOperation } from "./remote-operation";
import { requestRemote } from "./remote-request";

/** A cloud service and a paired engine on this machine. */

type Answer = (request: IncomingMessage & { text: string }, response: ServerResponse) => void;

const folder = freshFolder();
const credentialFile = path.join(folder.path, "credentials.json");
const maasFile = path.join(folder.path, "maas.json");
const servers: Server[] = [];
const calls: string[] = [];
const opened: string[] = [];
let answer: Answer;
let status: Record<string, unknown>;
let engine: { owned: boolean; ready: boolean; url: string; password: string };
let credentials: { url: string; user: { id: string }; token: string; ca: string; identity: string };

async function serve(take: Answer): Promise<string> {
  const server = createServer((request, response) => {
    let text = "";
    request.on("data", (chunk) => (text += chunk));
    request.on("end", () => take(Object.assign(request, { text }), response));
  });
  servers.push(server);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const json = (body: unknown, code = 200): Answer => {
  return (_request, response) => response.writeHead(code).end(JSON.stringify(body));
};

beforeEach(async () => {
  calls.length = 0;
  opened.length = 0;
  answer = json({ id: "t1" });
  const url = await serve((request, response) => {
    calls.push(`${request.method} ${request.url} ${request.headers.authorization} ${request.text}`.trim());
    answer(request, response);
  });
  credentials = { url, user: { id: "u" }, token: "secret", ca: "", identity: "i" };
  status = { paired: true, reachable: true, url, user: { id: "u" } };
  const engineUrl = await serve((request, response) => {
    expect(request.headers).toMatchObject({ "x-orvane-directory": "%2Fwork", authorization: "Basic b3J2YW5lOnA=" });
    response.end(JSON.stringify(status));
  });
  engine = { owned: true, ready: true, url: engineUrl, password: "p" };
  writeFileSync(credentialFile, JSON.stringify(credentials));
});

afterEach(() => {
  for (const server of servers.splice(0)) server.close();
});

const service = createCloudRemoteService({
  state: () => engine,
  credentialFile: () => credentialFile,
  maasFile: () => maasFile,
  openExternal: async (url) => void opened.push(url),
});

const input = (action: string, change = {}) => ({ directory: "/work", action, taskID: "t1", ...change });
const perform = (action: string, change = {}, isCurrent = () => true) =>
  service.perform(1, input(action, change), isCurrent);
const code = (name: string) => expect.objectContaining({ code: name });

describe("what a page may ask", () => {
  const create = (body: Record<string, unknown>) => input("create", { taskID: "", body });
  const change = (action: string, body: unknown) => input(action, { body });

  it.each([
    [input("list", { taskID: "" }), "GET /v1/tasks"],
    [input("trace"), "GET /v1/tasks/t1/trace?after=0&limit=1000"],
    [input("trace-full", { entry: "a:1" }), "GET /v1/tasks/t1/trace/a%3A1/full"],
    [input("diff"), "GET /v1/tasks/t1/result/preview.diff"],
    [change("schedule", { enabled: true, intervalMinutes: 5, prompt: null }), "POST /v1/tasks/t1/schedule"],
    [change("env", { unset: ["A_1"] }), "POST /v1/tasks/t1/env"],
  ])("%j", (request, route) => {
    const { request: operation } = remoteOperation(request);
    expect(`${operation.method} ${operation.route}`).toBe(route);
  });

  it.each([
    input("list"),
    input("list", { taskID: "", token: "x" }),
    input("task", { taskID: "../me" }),
    input("task", { body: {} }),
    input("trace", { after: 1.5 }),
    input("constructor", { body: {} }),
    input("task", { directory: "/a\r\nx: y" }),
    create({ objective: "  " }),
    create({ objective: undefined }),
    change("env", { set: null }),
    create({ objective: "a".repeat(20_001) }),
    create({ objective: "a", title: "a".repeat(201) }),
    create({ objective: "a", maas: {} }),
    change("schedule", { enabled: true, intervalMinutes: 4 }),
    change("env", { set: { "1A": "x" } }),
    change("env", { set: { A: "x".repeat(8193) } }),
  ])("%.90j is refused", (request) => {
    expect(() => remoteOperation(request)).toThrow("云端操作参数无效");
  });

  it("names a task after its first line, and each standalone project anew", () => {
    const { body } = remoteOperation(create({ objective: ` ${"a".repeat(90)}\nmore `, criteria: " " })).request;
    expect(body).toEqual({
      title: "a".repeat(80),
      objective: `${"a".repeat(90)}\nmore`,
      projectID: expect.stringMatching(/^standalone-[0-9a-f]{16}$/),
    });
  });
});

describe("an operation", () => {
  it("reaches the service with the token and comes back without any", async () => {
    answer = json({ id: "t1", token: "x", env: {}, goal: { list: [{ ca: "x", turns: 1 }] } });
    expect(await perform("task")).toEqual({ id: "t1", goal: { list: [{ turns: 1 }] } });
    expect(calls).toEqual(["GET /v1/tasks/t1 Bearer secret"]);
  });

  it.each([
    [json({}, 401), "pairing", "云端登录已失效，请重新连接"],
    [json({ code: "queue_full", queued: 3 }, 429), "queue_full", "你有 3 个任务在排队，等前面的开始后再提交"],
    [json({ error: "额度不足" }, 429), "rejected", "额度不足"],
    [json({ error: "stack trace" }, 500), "rejected", "云端操作未完成（HTTP 500），请刷新任务状态"],
    [json([]), "request", "云端返回内容无效，请刷新任务状态"],
    [
      (_request: unknown, response: ServerResponse) => response.writeHead(302, { location: "/x" }).end(),
      "rejected",
      "云端操作未完成（HTTP 302），请刷新任务状态",
    ],
    [
      (request: IncomingMessage) => request.socket.destroy(),
      "request",
      "云端请求超时或连接中断，请刷新查看状态后再操作",
    ],
    [
      (_request: unknown, response: ServerResponse) => response.end(Buffer.alloc(9 * 1024 * 1024)),
      "request",
      "读取云端响应失败，请刷新查看状态",
    ],
  ] as const)("tells what the service refused (%#)", async (reply, name, message) => {
    answer = reply;
    await expect(perform("task")).rejects.toMatchObject({ code: name, message });
  });

  it("needs the host's own engine, paired with the account of the credentials", async () => {
    status = { ...status, user: { id: "other" } };
    await expect(perform("task")).rejects.toThrow("云端账号已变化，请重新连接");
    status = { paired: false };
    await expect(perform("task")).rejects.toThrow("请先连接当前账号的云端服务");
    engine = { ...engine, owned: false };
    await expect(perform("task")).rejects.toEqual(code("unavailable"));
    expect(calls).toEqual([]);
  });

  it("runs once at a time per page, and is dropped when the window has moved on", async () => {
    let isCurrent = true;
    answer = (_request, response) => {
      isCurrent = false;
      response.end("{}");
    };
    const first = expect(perform("task", {}, () => isCurrent)).rejects.toEqual(code("changed"));
    await expect(perform("task")).rejects.toEqual(code("busy"));
    await first;
  });

  it("creates tasks with the enterprise's models only", async () => {
    const body = { objective: "a", model: { providerID: "p", modelID: "m" } };
    writeFileSync(maasFile, "{}");
    await expect(perform("create", { taskID: "", body })).rejects.toEqual(code("not_logged_in"));
    const maas = { providerId: "p", providerName: "P", baseUrl: "b", apiKey: "k", models: [{ id: "m" }] };
    writeFileSync(maasFile, JSON.stringify({ ...maas, identity: "i" }));
    const other = { ...body, model: { providerID: "p", modelID: "x" } };
    await expect(perform("create", { taskID: "", body: other })).rejects.toThrow("MaaS 中没有模型 x");
    await perform("create", { taskID: "", body });
    expect(JSON.parse(calls[0]?.split("secret ")[1] ?? "")).toMatchObject({ ...body, maas });
  });

  it("opens the task's page with the token in the browser's address alone", async () => {
    expect(await perform("open-web")).toEqual({ opened: true });
    expect(opened).toEqual([`${credentials.url}/#token=secret&task=t1`]);
    answer = json({ id: "t2" });
    await expect(perform("open-web")).rejects.toEqual(code("unavailable"));
  });

  it("never sends the token unencrypted", async () => {
    const open = { ...credentials, url: "http://cloud.test" };
    await expect(requestRemote(open, remoteOperation(input("task")).request)).rejects.toEqual(code("pairing"));
  });

  it("trusts the pinned authority only", async () => {
    const [key, cert] = ["key.pem", "cert.pem"].map((name) => path.join(folder.path, name)) as [string, string];
    const subject = ["-subj", "/CN=127.0.0.1", "-addext", "subjectAltName=IP:127.0.0.1"];
    const kind = ["-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes"];
    execFileSync("openssl", ["req", ...kind, ...subject, "-keyout", key, "-out", cert], { stdio: "ignore" });
    const server = https.createServer({ key: readFileSync(key), cert: readFileSync(cert) }, (_request, response) =>
      response.end('{"id":"t1"}'),
    );
    servers.push(server);
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const url = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const ask = (ca: string) => requestRemote({ ...credentials, url, ca }, remoteOperation(input("task")).request);
    expect(await ask(readFileSync(cert, "utf8"))).toEqual({ id: "t1" });
    await expect(ask("")).rejects.toEqual(code("request"));
  });
});

describe("a task's stream", () => {
  const entry = (id: string, change = {}) => ({ id, cursor: 1, kind: "user", ...change });
  const event = (data: unknown, name = "trace") => `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`;
  const heartbeat = ": alive\n\n";

  /** Lets the test write into the open stream. */
  function follow(subscription = "s1") {
    const frames: CloudStreamFrame[] = [];
    let response: ServerResponse | undefined;
    answer = (_request, opened) => {
      response = opened;
      opened.writeHead(200, { "content-type": "text/event-stream" }).flushHeaders();
    };
    service.start(
      1,
      subscription,
      input("", { after: 4 }),
      () => true,
      (frame) => frames.push(frame),
    );
    const write = async (text: string | Buffer) => {
      await expect.poll(() => frames.length).toBeGreaterThan(0);
      response?.write(text);
    };
    const wait = (count: number) => expect.poll(() => frames.length).toBe(count);
    return { frames, write, wait, end: () => response?.end() };
  }

  afterEach(() => service.stop(1));

  it("passes on what is well formed, wherever the pieces were cut, and ends with the task", async () => {
    const { frames, write, wait } = follow();
    const whole = Buffer.from(`data: ${JSON.stringify(entry("a", { text: "云端" }))}\r\n\r\n`);
    const cut = whole.indexOf("云") + 1;
    await write(whole.subarray(0, cut));
    await write(whole.subarray(cut));
    await write([heartbeat, event({}, "signals"), event(entry("b", { cursor: -1 })), "data: {oops\n\n"].join(""));
    await write(event({ clock: {}, token: "x" }, "signals") + event(entry("c", { kind: "status", text: "failed" })));
    await wait(4);
    expect(frames).toEqual([
      { event: "connection", connected: true },
      { event: "trace", data: entry("a", { text: "云端" }) },
      { event: "signals", data: { clock: {} } },
      { event: "trace", data: entry("c", { kind: "status", text: "failed" }) },
    ]);
    expect(calls).toEqual(["GET /v1/tasks/t1/trace/stream?after=4 Bearer secret"]);
  });

  it("stays when the same account is written anew, and ends with another token", async () => {
    const { frames, write, wait } = follow();
    await wait(1);
    writeFileSync(credentialFile, `${JSON.stringify(credentials)} `);
    await write(event(entry("a")));
    await wait(2);
    writeFileSync(credentialFile, JSON.stringify({ ...credentials, token: "new" }));
    await write(heartbeat);
    await wait(3);
    expect(frames[2]).toEqual({ event: "connection", connected: false, message: "云端账号已变化，正在重新连接" });
  });

  it("gives way to a newer one of the same page in silence, and ends with the page", async () => {
    const first = follow();
    await first.wait(1);
    const second = follow("s2");
    await second.wait(1);
    service.release(1);
    expect(second.frames.at(-1)).toEqual({ event: "connection", connected: false });
    expect(first.frames).toHaveLength(1);
  });

  it.each([
    [json({}, 404), { retry: "stop", message: "此云端任务已不存在，已停止实时同步" }],
    [json({}, 502), { retry: "backoff", message: "云端实时连接未就绪（HTTP 502）" }],
    [json({}), { retry: "backoff", message: "云端未返回实时记录流，正在重新连接" }],
  ])("says whether to come back (%#)", async (reply, last) => {
    const { frames, wait } = follow();
    answer = reply;
    await wait(1);
    expect(frames).toEqual([{ event: "connection", connected: false, ...last }]);
  });

  it("ends a stream when one of its frames grows too large", async () => {
    const { frames, write, wait } = follow();
    await write(`data: ${"x".repeat(8 * 1024 * 1024)}`);
    await wait(2);
    expect(frames[1]).toMatchObject({ connected: false, retry: "stop" });
  });

  it("refuses a malformed subscription id", () => {
    expect(() =>
      service.start(
        1,
        "a.b",
        input(""),
        () => true,
        () => {},
      ),
    ).toThrow("云端操作参数无效");
  });
});
