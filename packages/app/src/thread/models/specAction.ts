import { asPlainRecord, isNonBlankText } from "@ostrel/protocol/records";

/** What the user wants done with a spec change of the workspace. */
export interface SpecAction {
  readonly directory: string;
  readonly sessionID: string;
  readonly slug: string;
  readonly changePath: string;
  /** Fingerprint of the change as the user read it. */
  readonly revision: string;
  readonly action: "refine" | "implement" | "archive";
  readonly title?: string;
}

const ACTIONS = ["refine", "implement", "archive"] as const;
const MAX_DIRECTORY_CHARS = 8192;
const MAX_SLUG_CHARS = 200;
const MAX_TITLE_CHARS = 100;

/** Only the known fields are kept. */
export function parseSpecAction(value: unknown): SpecAction | undefined {
  const { directory, sessionID, slug, changePath, revision, action: word, title } = asPlainRecord(value) ?? {};
  const action = ACTIONS.find((each) => each === word);
  const isPlace =
    isNonBlankText(directory) && directory.length <= MAX_DIRECTORY_CHARS && !/[\u0000-\u001f\u007f]/.test(directory);
  const isSession = typeof sessionID === "string" && /^[^\s\u0000-\u001f\u007f]{1,200}$/.test(sessionID);
  const isRevision = typeof revision === "string" && /^[0-9a-f]{64}$/i.test(revision);
  if (!isPlace || !isSession || !isRevision || !action || !isSpecSlug(slug)) return undefined;
  if (changePath !== `specs/changes/${slug}`) return undefined;
  const name = typeof title === "string" ? cleanTitle(title) : "";
  return { directory, sessionID, slug, changePath, revision, action, ...(name !== "" && { title: name }) };
}

/** "archive" is the folder of finished changes. */
export function isSpecSlug(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value.length <= MAX_SLUG_CHARS &&
    /^[a-z0-9][a-z0-9-]*$/.test(value) &&
    value !== "archive"
  );
}

function cleanTitle(title: string): string {
  const text = title
    .replace(/[\u0000-\u001f\u007f《》[\]]/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  return [...text].slice(0, MAX_TITLE_CHARS).join("");
}
