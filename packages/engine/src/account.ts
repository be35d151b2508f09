import type { ProviderInventory, UsageDay } from "@ostrel/protocol/engine";
import { htmlEscape } from "@ostrel/protocol/text";
import { HttpError, type Routes, requiredText, STREAMED } from "./http";
import type { EventHub } from "./hub";
import { randomName } from "./ids";
import type { Settings } from "./settings";
import type { Store } from "./store";

export const SIGN_IN_PATH = "/sign-in/";
const USER = { id: "user-1", name: "Robin Example", employeeId: "1001", department: "Development", role: "member" };
const REFUSED_EMPLOYEE = "0";
const POINTS_PER_TOKEN = 0.001;
const DAILY_POINTS = 1_000;
const CHINA_OFFSET_MS = 8 * 3_600_000;
const MAX_ATTEMPTS = 100;

const MODEL = {
  capabilities: { input: { text: true }, output: { text: true }, toolcall: true },
  limit: { context: 200_000, output: 32_000 },
  variants: { low: {}, medium: {}, high: {} },
};

const PROVIDERS: ProviderInventory = {
  connected: ["standin"],
  default: { standin: "scripted" },
  all: [
    {
      id: "standin",
      name: "Stand-in",
      models: {
        scripted: { id: "scripted", name: "Scripted", consumptionTier: "low", ...MODEL },
        "scripted-large": { id: "scripted-large", name: "Scripted Large", consumptionTier: "high", ...MODEL },
      },
    },
  ],
};

/** The days and models of all replies between two dates. */
function sumUsage(store: Store, from: string, to: string) {
  const days = new Map<string, UsageDay>();
  const models = new Map<string, { model: string; tokens: number; requests: number }>();
  for (const session of store.sessions.values()) {
    for (const { info } of session.messages) {
      const date = localDate(info.time.created);
      if (!info.tokens || date < from || date > to) continue;
      const tokens = info.tokens.input + info.tokens.output;
      const day = days.get(date) ?? { date, tokens: 0, requests: 0 };
      const name = info.modelID ?? "unknown";
      const model = models.get(name) ?? { model: name, tokens: 0, requests: 0 };
      days.set(date, { date, tokens: day.tokens + tokens, requests: day.requests + 1 });
      models.set(name, { model: name, tokens: model.tokens + tokens, requests: model.requests + 1 });
    }
  }
  return { days: [...days.values()].sort((a, b) => (a.date < b.date ? -1 : 1)), models: [...models.values()] };
}

function localDate(time: number): string {
  const date = new Date(time);
  const two = (value: number) => String(value).padStart(2, "0");
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

function signInPage(title: string): string {
  return `<!doctype html><meta charset="utf-8"><title>${htmlEscape(title)}</title><h1>${htmlEscape(title)}</h1>`;
}

export interface Account {
  setSignedIn(signedIn: boolean): Promise<void>;
  routes: Routes;
}

/** A made-up account that is signed in from the start. */
export function createAccount(store: Store, hub: EventHub, settings: Settings): Account {
  const attempts = new Map<string, "waiting" | "done">();

  async function setSignedIn(signedIn: boolean): Promise<void> {
    settings.data.signedIn = signedIn;
    hub.publish(undefined, "provider.updated", {});
    await settings.save();
  }

  function startAttempt(host: string | undefined): object {
    const attemptId = randomName(32);
    attempts.set(attemptId, "waiting");
    const oldest = attempts.keys().next().value;
    if (attempts.size > MAX_ATTEMPTS && oldest !== undefined) attempts.delete(oldest);
    return { ok: true, attemptId, url: `http://${host}${SIGN_IN_PATH}${attemptId}` };
  }

  function quota(): object {
    if (!settings.data.signedIn) return { status: "unavailable", reason: "missing" };
    const today = localDate(Date.now());
    const tokens = sumUsage(store, today, today).days[0]?.tokens ?? 0;
    const used = Math.min(DAILY_POINTS, tokens * POINTS_PER_TOKEN);
    const date = new Date(Date.now() + CHINA_OFFSET_MS).toISOString().slice(0, 10);
    const daily = { date, unit: "points", daily_limit_usd: DAILY_POINTS, used_usd: used };
    return {
      status: "ready",
      enabled: true,
      quota: { display_unit: "points", quota: { ...daily, remaining_usd: DAILY_POINTS - used } },
    };
  }

  return {
    setSignedIn,
    routes: {
      "GET /provider": () => (settings.data.signedIn ? PROVIDERS : { ...PROVIDERS, connected: [] }),
      "GET /auth/status": () => (settings.data.signedIn ? { status: "ready", user: USER } : { status: "missing" }),
      "GET /auth/login/capabilities": () => ({ employeeVerification: true, version: 1 }),
      "POST /auth/login/attempt": ({ request }) => startAttempt(request.headers.host),
      "POST /auth/login/employee/attempt": ({ request }) => startAttempt(request.headers.host),
      "POST /auth/login/verify": async ({ body }) => {
        const attemptId = requiredText(body, "attemptId");
        if (!attempts.has(attemptId)) return { status: "failed", code: "INVALID_ATTEMPT" };
        requiredText(body, "name");
        if (requiredText(body, "employeeId") === REFUSED_EMPLOYEE) return { status: "failed", code: "ROSTER_MISMATCH" };
        attempts.set(attemptId, "done");
        await setSignedIn(true);
        return { status: "verified" };
      },
      "POST /auth/login/cancel": ({ body }) => {
        attempts.delete(requiredText(body, "attemptId"));
        return { ok: true };
      },
      "GET /auth/login/exchange/:id": ({ params }) => {
        const state = attempts.get(params.id ?? "");
        if (state === undefined) return { status: "failed", error: "This sign-in is no longer open" };
        return state === "done" ? { status: "ready", user: USER } : { status: "pending" };
      },
      [`GET ${SIGN_IN_PATH}:id`]: async ({ params, response }) => {
        const id = params.id ?? "";
        const known = attempts.has(id);
        if (known) {
          attempts.set(id, "done");
          await setSignedIn(true);
        }
        response.writeHead(known ? 200 : 404, { "content-type": "text/html; charset=utf-8" });
        response.end(
          signInPage(known ? "You are signed in. You can close this page." : "This sign-in is no longer open."),
        );
        return STREAMED;
      },
      "POST /auth/logout": async () => {
        await setSignedIn(false);
        return { ok: true };
      },
      "GET /auth/maas/quota": quota,
      "POST /auth/maas/quota/sync": quota,
      "GET /auth/usage": ({ query }) => {
        const from = query.get("from") ?? "";
        const to = query.get("to") ?? "";
        const isDate = (text: string) => /^\d{4}-\d\d-\d\d$/.test(text);
        if (!isDate(from) || !isDate(to)) throw new HttpError(400, "from and to must be dates");
        if (!settings.data.signedIn) return { status: "unavailable", reason: "missing" };
        const { days, models } = sumUsage(store, from, to);
        const total = (field: "tokens" | "requests") => days.reduce((sum, day) => sum + day[field], 0);
        const totalTokens = total("tokens");
        const summary = { totalCost: 0, totalTokens, totalRequests: total("requests"), cumulativeTokens: totalTokens };
        return { status: "ready", from, to, summary, trend: days, heatmap: days, models };
      },
      "POST /auth/feedback": () => {
        throw new HttpError(502, "The stand-in has nobody to pass feedback on to");
      },
    },
  };
}
