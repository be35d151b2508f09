import { isPlainRecord } from "@ostrel/protocol/records";
import { readSmallFile, writeFileAtomic } from "../util/files";

const MAX_FILE_BYTES = 4_096;

/** What the user chose in the update centre. */
interface UpdatePreference {
  readonly version: 1;
  readonly receiveBetaUpdates: boolean;
  /** Fingerprint of the account that made the choice. */
  readonly account?: string;
}

/** The stored choice; without a valid one, beta updates are off. */
export async function readUpdatePreference(file: string): Promise<{ enabled: boolean; account: unknown }> {
  try {
    const stored: unknown = JSON.parse((await readSmallFile(file, MAX_FILE_BYTES)).toString("utf8"));
    if (!isPlainRecord(stored)) return { enabled: false, account: undefined };
    return { enabled: stored.version === 1 && stored.receiveBetaUpdates === true, account: stored.account };
  } catch {
    return { enabled: false, account: undefined };
  }
}

export async function writeUpdatePreference(
  file: string,
  receiveBetaUpdates: boolean,
  account?: string,
): Promise<void> {
  const preference: UpdatePreference = { version: 1, receiveBetaUpdates, ...(account ? { account } : {}) };
  await writeFileAtomic(file, JSON.stringify(preference));
}
