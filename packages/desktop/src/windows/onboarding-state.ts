import { serialChain } from "@ostrel/protocol/async";
import type { OnboardingState } from "@ostrel/protocol/bridge";
import { hasExactKeys, isPlainRecord } from "@ostrel/protocol/records";
import { readSmallFile, writeFileAtomic } from "../util/files";
import { errorCode } from "../util/paths";

const MAX_FILE_BYTES = 4_096;

interface OnboardingRecord {
  readonly version: 1;
  readonly status: "pending" | "completed";
}

export interface OnboardingStorage {
  /** Undefined when nothing is stored. */
  read(): Promise<unknown>;
  write(record: OnboardingRecord): Promise<void>;
}

export interface OnboardingStateStore {
  /** `input` may be `{legacyProfile}`, which counts only when the record is first made. */
  get(input: unknown): Promise<OnboardingState>;
  complete(): Promise<OnboardingState>;
}

export function onboardingFile(file: string): OnboardingStorage {
  return {
    async read() {
      try {
        return JSON.parse((await readSmallFile(file, MAX_FILE_BYTES)).toString("utf8"));
      } catch (error) {
        if (errorCode(error) === "ENOENT") return undefined;
        throw error;
      }
    },
    write: (record) => writeFileAtomic(file, JSON.stringify(record)),
  };
}

/** Whether the user has been through the introduction. It only ever moves from "pending" to "completed". */
export function createOnboardingStateStore(parts: {
  readonly io: OnboardingStorage;
  readonly publish: (state: OnboardingState) => void;
  readonly diagnose: (stage: "read" | "write" | "publish", error: unknown) => void;
}): OnboardingStateStore {
  const { io, publish } = parts;
  const diagnose: typeof parts.diagnose = (stage, error) => {
    try {
      parts.diagnose(stage, error);
    } catch {
      // A failure that can't be logged must not fail the page's request.
    }
  };
  const inTurn = serialChain();
  let record: OnboardingRecord | null = null;
  let writeFailed = false;
  let published = "";

  const stateOf = ({ status }: OnboardingRecord): OnboardingState =>
    writeFailed ? { version: 1, status, persistenceError: true } : { version: 1, status };

  const store = async (next: OnboardingRecord): Promise<OnboardingRecord> => {
    record = next;
    try {
      await io.write(next);
      writeFailed = false;
    } catch (error) {
      writeFailed = true;
      diagnose("write", error);
    }
    if (next.status === "completed") publishChange(stateOf(next));
    return next;
  };

  const publishChange = (state: OnboardingState) => {
    const text = JSON.stringify(state);
    if (text === published) return;
    published = text;
    try {
      publish(state);
    } catch (error) {
      diagnose("publish", error);
    }
  };

  const ensureRecord = async (legacyProfile: boolean): Promise<OnboardingRecord> => {
    if (record) return record;
    let readable = true;
    try {
      const stored = await io.read();
      if (isOnboardingRecord(stored)) {
        record = { version: 1, status: stored.status };
        return record;
      }
      if (stored !== undefined) throw new Error("invalid onboarding record");
    } catch (error) {
      readable = false;
      diagnose("read", error);
    }
    return store({ version: 1, status: readable && legacyProfile ? "completed" : "pending" });
  };

  return {
    async get(input) {
      const legacyProfile = isPlainRecord(input) && hasExactKeys(input, ["legacyProfile"]) ? input.legacyProfile : null;
      if (typeof legacyProfile !== "boolean") throw new TypeError("invalid onboarding initialization");
      return inTurn(async () => stateOf(await ensureRecord(legacyProfile)));
    },
    complete: () =>
      inTurn(async () => {
        const known = await ensureRecord(false);
        if (known.status === "completed" && !writeFailed) return stateOf(known);
        return stateOf(await store({ version: 1, status: "completed" }));
      }),
  };
}

function isOnboardingRecord(value: unknown): value is OnboardingRecord {
  return isPlainRecord(value) && value.version === 1 && (value.status === "pending" || value.status === "completed");
}
