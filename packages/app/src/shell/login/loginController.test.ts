import type { AuthStatusSnapshot } from "@ostrel/protocol/engine";
import { expect, test } from "vitest";
import { testClock } from "../../../test/clock";
import { DIRECTORY, testRuntime } from "../../../test/runtime";
import { type LoginClient, type LoginExchange, LoginHttpError } from "../../runtime/account/loginClient";
import { createLoginBinding } from "./loginBinding";
import { createLoginController, LOGIN_DEADLINE_MS } from "./loginController";
import { loginModelOf } from "./loginModel";

const MODEL = { id: "m", name: "M", capabilities: { input: { text: true }, output: { text: true }, toolcall: true } };
const INVENTORY = { all: [{ id: "p", name: "P", models: { m: MODEL } }], connected: ["p"], default: { p: "m" } };

interface Account {
  status: AuthStatusSnapshot["status"];
  employee: boolean;
  exchanges: (LoginExchange | Error)[];
  verification: Awaited<ReturnType<LoginClient["verifyEmployee"]>>;
}

/** An account service that answers as told, and what was asked of it. */
function testLogin(account: Partial<Account> = {}) {
  const clock = testClock();
  const service: Account = {
    status: "missing",
    employee: false,
    exchanges: [],
    verification: { status: "verified" },
    ...account,
  };
  const calls: string[] = [];
  const asked = <T>(name: string, answer: () => T) => {
    calls.push(`${name}@${clock.now()}`);
    return answer();
  };
  const api: LoginClient = {
    employeeSupported: async () => service.employee,
    employeeAttempt: async () => ({ ok: true, attemptId: "e1", url: "https://sign.in/e1" }),
    verifyEmployee: async (_id, fields) => asked(`verify ${fields.orgSlug ?? ""}`, () => service.verification),
    cancelEmployee: async (id) => asked(`cancel ${id}`, () => {}),
    status: async () => ({ status: service.status }),
    attempt: async () => ({ ok: true, attemptId: "b1", url: "https://sign.in/b1" }),
    exchange: async () =>
      asked("exchange", () => {
        const next = service.exchanges.shift() ?? { status: "pending" };
        if (next instanceof Error) throw next;
        if (next.status === "ready") service.status = "ready";
        return next;
      }),
    providers: async () => INVENTORY,
  };
  const opened: string[] = [];
  const controller = createLoginController({
    api,
    publishAuth: () => {},
    beginProviders: () => 1,
    commitProviders: () => true,
    initialAuth: null,
    openBrowser: (url) => opened.push(url),
    timers: clock,
    random: () => 0,
  });
  return { clock, service, calls, opened, controller, model: () => loginModelOf(controller.getSnapshot(), null) };
}

test("a browser sign-in waits longer and longer, as the service wants, and ends with the models", async () => {
  const { clock, calls, opened, controller } = testLogin({
    exchanges: [
      { status: "pending" },
      new LoginHttpError(503, 5000),
      { status: "pending", reason: "models" },
      { status: "ready" },
    ],
  });
  void controller.start();
  await clock.advance(0);
  expect(opened).toEqual(["https://sign.in/b1"]);
  expect(controller.getSnapshot()).toMatchObject({ phase: "waiting", attemptUrl: "https://sign.in/b1" });
  await clock.advance(10_000);
  expect(controller.getSnapshot()).toMatchObject({ verified: true, pending: "models" });
  await clock.advance(10_000);
  expect(calls).toEqual(["exchange@2000", "exchange@5000", "exchange@10000", "exchange@16750"]);
  expect(controller.getSnapshot()).toMatchObject({ phase: "done", attemptUrl: undefined });
});

test("an answer that can't be used ends the sign-in, a lost connection doesn't", async () => {
  const ended = testLogin({ exchanges: [new LoginHttpError(501, undefined)] });
  void ended.controller.start();
  await ended.clock.advance(3000);
  expect(ended.controller.getSnapshot()).toMatchObject({ phase: "failed", failure: { stage: "exchange" } });
  expect(ended.controller.canResume()).toBe(false);

  const late = testLogin({ exchanges: [new TypeError("Failed to fetch")] });
  void late.controller.start();
  await late.clock.advance(LOGIN_DEADLINE_MS);
  expect(late.controller.getSnapshot()).toMatchObject({ phase: "failed", failure: { stage: "timeout" } });
  expect(late.model()).toMatchObject({
    action: "check",
    error: "login.unreachable",
    status: "login.statusUnknown",
    details: { key: "ws.login.network" },
  });
});

test("an employee is verified by name and id; a refusal says why, and the next try is new", async () => {
  const { clock, service, calls, controller, model } = testLogin({
    employee: true,
    verification: { status: "failed", code: "AMBIGUOUS_ORGANIZATION" },
    exchanges: [{ status: "ready" }],
  });
  void controller.start();
  await clock.advance(0);
  expect(model()).toMatchObject({ showEmployeeForm: true, action: "start-browser" });
  const fields = { name: "Lin Wei", employeeId: "20417" };
  void controller.submitEmployee(fields);
  await clock.advance(0);
  expect(controller.getSnapshot().verificationError).toBe("AMBIGUOUS_ORGANIZATION");
  expect(model()).toMatchObject({ showEmployeeForm: true, error: undefined });

  service.verification = { status: "verified" };
  void controller.submitEmployee({ ...fields, orgSlug: "hydro" });
  await clock.advance(0);
  expect(calls).toEqual(["verify @0", "cancel e1@0", "verify hydro@0", "exchange@0"]);
  expect(controller.getSnapshot().phase).toBe("done");
});

test("what an ended sign-in still learns is dropped, and a browser's one can go on", async () => {
  const { clock, controller, service } = testLogin();
  void controller.start();
  await clock.advance(1000);
  void controller.check();
  await clock.advance(5000);
  expect(controller.getSnapshot()).toMatchObject({ phase: "idle", auth: { status: "missing" } });
  expect(controller.canResume()).toBe(true);
  service.exchanges = [{ status: "ready" }];
  void controller.recover();
  await clock.advance(5000);
  expect(controller.getSnapshot().phase).toBe("done");
});

test("what a check has just read is good for the next step, and for no later one", async () => {
  const { clock, controller, service } = testLogin({ status: "ready" });
  for (const [waitMs, phase] of [
    [0, "done"],
    [1000, "failed"],
  ] as const) {
    service.status = "ready";
    void controller.check();
    await clock.advance(waitMs);
    service.status = "expired";
    void controller.recover();
    await clock.advance(0);
    expect(controller.getSnapshot().phase).toBe(phase);
  }
});

test("a sign-in that goes on as soon as a check reports its outcome succeeds", async () => {
  const { runtime } = testRuntime([
    { get: "/auth/status", reply: { status: "ready" } },
    { get: "/provider", reply: INVENTORY },
  ]);
  const binding = createLoginBinding(runtime, DIRECTORY);
  const controller = createLoginController({ ...binding, initialAuth: null, openBrowser: () => {} });
  const stop = controller.subscribe(() => {
    if (controller.getSnapshot().phase !== "idle") return;
    stop();
    void controller.recover();
  });
  await controller.check();
  await expect.poll(() => controller.getSnapshot().phase).toBe("done");
});

test("signed in without a usable model is no success", async () => {
  const { clock, controller, model } = testLogin({ status: "ready" });
  INVENTORY.connected = [];
  void controller.recover();
  await clock.advance(0);
  INVENTORY.connected = ["p"];
  expect(controller.getSnapshot()).toMatchObject({ phase: "recovery", failure: { stage: "providers" } });
  expect(model()).toMatchObject({ verified: true, action: "recover", error: "login.recovery.providers" });
});
