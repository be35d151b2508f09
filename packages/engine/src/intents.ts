import type { SubQuestion, TextPart } from "@ostrel/protocol/engine";
import { stringOrEmpty } from "@ostrel/protocol/records";
import { actOnChange, proposeChange } from "./specs";
import type { Step } from "./steps";
import { readLines, talk } from "./talk";
import type { Turn } from "./turns";

const KEEP_PLANNING = "Continue planning";

function textParts({ session, user }: Turn): TextPart[] {
  const parts = session.messages.findLast((message) => message.info.id === user.id)?.parts ?? [];
  return parts.flatMap((part) => (part.type === "text" ? [part] : []));
}

/** What the user typed, without what pages added to it. */
function typedText(turn: Turn): string {
  return textParts(turn)
    .flatMap((part) => (part.synthetic ? [] : [part.text]))
    .join("\n");
}

/** What a prompt plays: its own words, a change to review, or what a button of the spec panel asks for. */
export async function readPrompt(turn: Turn): Promise<Step[]> {
  const action = textParts(turn).find((part) => part.metadata?.kind === "ostrel.spec-action")?.metadata;
  if (action) return actOnChange(turn.session.info.directory, stringOrEmpty(action.action), stringOrEmpty(action.slug));
  const text = typedText(turn);
  return turn.user.agent === "spec" ? proposeChange(text) : talk(text);
}

/** In plan mode the user sees the steps first. Nothing when there is nothing to plan. */
export function planQuestion(turn: Turn): SubQuestion | undefined {
  const lines = turn.user.agent === "plan" ? readLines(typedText(turn)) : [];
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
