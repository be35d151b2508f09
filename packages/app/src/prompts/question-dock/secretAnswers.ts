import type { QuestionRecord } from "@ostrel/protocol/engine";

/**
 * Credentials that the user has typed and not sent yet. They stand here only, in memory, and never in a draft; sending,
 * folding and leaving a question empty its entries.
 */
const answers = new Map<string, string>();

type Asked = Pick<QuestionRecord, "sessionID" | "id">;

function keyOf({ sessionID, id }: Asked, index: number): string {
  return JSON.stringify([sessionID, id, index]);
}

export function setSecretAnswer(request: Asked, index: number, text: string): void {
  if (text === "") answers.delete(keyOf(request, index));
  else answers.set(keyOf(request, index), text);
}

export function readSecretAnswer(request: Asked, index: number): string {
  return answers.get(keyOf(request, index)) ?? "";
}

export function hasSecretAnswer(request: Asked, index: number): boolean {
  return answers.has(keyOf(request, index));
}

export function clearSecretAnswers({ sessionID, id }: Asked): void {
  const prefix = `${JSON.stringify([sessionID, id]).slice(0, -1)},`;
  for (const key of [...answers.keys()]) if (key.startsWith(prefix)) answers.delete(key);
}
