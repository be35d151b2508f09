import type { OstrelBridge } from "@ostrel/protocol/bridge";
import {
  DEFAULT_KNOWLEDGE_TOKEN_ENV,
  type KnowledgeActor,
  type KnowledgeCredentialAction,
} from "@ostrel/protocol/knowledge";
import { asPlainRecord, stringOrEmpty } from "@ostrel/protocol/records";
import { type KnowledgeServiceTarget, normalizeKnowledgeServiceTarget } from "../../state/knowledgeBindings";
import { KnowledgeCredentialError } from "./credentialError";
import { runKnowledgeCredentialRequest } from "./credentialRequest";

const AUTHORIZATION_TIMEOUT_MS = 125_000;

export interface KnowledgeCredentialSnapshot {
  readonly target: KnowledgeServiceTarget | null;
  readonly credential: {
    readonly source: "environment" | "store" | "none";
    readonly state: "configured" | "missing" | "invalid" | "unavailable";
    /** Nothing when the store couldn't tell. */
    readonly stored: boolean | null;
    /** The token variable is set, and takes precedence over the stored token. */
    readonly environmentPresent: boolean;
  };
}

export interface KnowledgeCredentialResult extends KnowledgeCredentialSnapshot {
  readonly saved: boolean;
  readonly deleted: boolean;
  readonly actor?: KnowledgeActor;
}

/** Whom to call the owner of a token. */
export function actorName(actor: KnowledgeActor): string {
  return actor.name || actor.username || actor.id;
}

export function readActor(value: unknown): KnowledgeActor | undefined {
  const { id, name, username } = asPlainRecord(value) ?? {};
  return typeof id === "string" ? { id, name: stringOrEmpty(name), username: stringOrEmpty(username) } : undefined;
}

export function normalizeKnowledgeTarget(endpoint: string, tokenEnv: string): KnowledgeServiceTarget | undefined {
  return normalizeKnowledgeServiceTarget({ endpoint, tokenEnv: tokenEnv.trim() || DEFAULT_KNOWLEDGE_TOKEN_ENV });
}

const SOURCES = ["environment", "store", "none"] as const;
const STATES = ["configured", "missing", "invalid", "unavailable"] as const;

function readResult(value: unknown): KnowledgeCredentialResult | undefined {
  const { target, credential, saved, deleted, verification } = asPlainRecord(value) ?? {};
  const { stored, environmentPresent, ...named } = asPlainRecord(credential) ?? {};
  const source = SOURCES.find((each) => each === named["source"]);
  const state = STATES.find((each) => each === named["state"]);
  if (!source || !state) return undefined;
  const actor = readActor(asPlainRecord(verification)?.["actor"]);
  return {
    target: normalizeKnowledgeServiceTarget(target) ?? null,
    credential: {
      source,
      state,
      stored: typeof stored === "boolean" ? stored : null,
      environmentPresent: environmentPresent === true,
    },
    saved: saved === true,
    deleted: deleted === true,
    ...(actor && { actor }),
  };
}

export interface KnowledgeCredentialClient {
  status(signal: AbortSignal): Promise<KnowledgeCredentialResult>;
  /** Without a token the stored one is checked. */
  test(token: string, signal: AbortSignal): Promise<KnowledgeCredentialResult>;
  save(token: string, signal: AbortSignal): Promise<KnowledgeCredentialResult>;
  remove(signal: AbortSignal): Promise<KnowledgeCredentialResult>;
  /** The system asks the user whether the application may read the stored token. */
  authorize(signal: AbortSignal): Promise<KnowledgeCredentialResult>;
}

/** The credential that the engine keeps for the whole application; nothing where the host can't reach it. */
export function createDesktopKnowledgeApi(
  bridge: Pick<OstrelBridge, "knowledgeCredential" | "knowledgeCredentialCancel"> | undefined,
): KnowledgeCredentialClient | undefined {
  const ask = bridge?.knowledgeCredential;
  const cancelRequest = bridge?.knowledgeCredentialCancel;
  if (!ask) return undefined;
  const run = async (action: KnowledgeCredentialAction, signal: AbortSignal, token?: string) => {
    const requestID = cancelRequest && crypto.randomUUID();
    if (action === "authorize" && !requestID) throw new KnowledgeCredentialError("unsupported");
    const mutating = action === "save" || action === "delete";
    const answer = await runKnowledgeCredentialRequest(
      () => ask({ action, ...(token && { token }), ...(requestID && { requestID }) }),
      {
        signal,
        mutating,
        ...(requestID && { cancel: () => cancelRequest({ requestID }) }),
        ...(action === "authorize" && { timeout: AUTHORIZATION_TIMEOUT_MS }),
      },
    );
    const result = readResult(answer);
    // A write whose answer can't be read may have taken effect all the same.
    if (!result) throw new KnowledgeCredentialError("invalid_response", mutating);
    const { credential } = result;
    const isAuthorized =
      asPlainRecord(answer)?.["authorized"] === true && credential.state === "configured" && credential.stored;
    if (action === "authorize" && !isAuthorized) throw new KnowledgeCredentialError("invalid_response");
    return result;
  };
  return {
    status: (signal) => run("status", signal),
    test: (token, signal) => run("test", signal, token),
    save: (token, signal) => run("save", signal, token),
    remove: (signal) => run("delete", signal),
    authorize: (signal) => run("authorize", signal),
  };
}
