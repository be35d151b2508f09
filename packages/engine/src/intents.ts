import type { MessagePart, SubQuestion } from "@ostrel/protocol/engine";
import { stringOrEmpty } from "@ostrel/protocol/records";
import { actOnChange, proposeChange } from "./specs";
import type { Step } from "./steps";
import { visibleText } from "./summary";
import { readLines, talk } from "./talk";
import type { Turn } from "./turns";

const KEEP_PLANNING = "Continue planning";

function promptParts({ session, user }: Turn): MessagePart[] {
  return session.messages.findLast((message) => message.info.id === user.id)?.parts ?? [];
}

/** What a prompt plays: its own words, a change to review, or what a button of the spec panel asks for. */
export async function readPrompt(turn: Turn): Promise<Step[]> {
  const parts = promptParts(turn);
  const action = parts
    .map((part) => (part.type === "text" ? part.metadata : undefined))
    .find((metadata) => metadata?.kind === "ostrel.spec-action");
  if (action) return actOnChange(turn.session.info.directory, stringOrEmpty(action.action), stringOrEmpty(action.slug));
  const text = visibleText(parts);
  return turn.user.agent === "spec" ? proposeChange(text) : talk(text);
}

/** In plan mode the user sees the steps first. Nothing when there is nothing to plan. */
export function planQuestion(turn: Turn): SubQuestion | undefined {
  const lines = turn.user.agent === "plan" ? readLines(visibleText(promptParts(turn))) : [];
  if (lines.length === 0) return undefined;
  return {
    header: "Plan",
    question: "Shall I start with this plan?",
    detail: `# Plan\n\n${lines.map(({ line }) => `- [ ] ${line}`).join("\n")}\n`,
    options: [{ label: "Manual" }, { label: "Auto" }, { label: KEEP_PLANNING }],
    custom: false,
  };
}

export function isApproved(answers: string[][] | undefined): boolean {
  const answer = answers?.[0]?.[0];
  return answer !== undefined && answer !== KEEP_PLANNING;
}
