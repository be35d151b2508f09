import type { PromptPart } from "@ostrel/protocol/engine";
import { inLanguage, type TextPair } from "../../i18n/translate";
import { parseSpecAction, type SpecAction } from "../../thread/models/specAction";

/** What an action on a spec change says: to the user in the draft, and to the agent beside the prompt. */

function assertSpecAction(value: SpecAction): SpecAction {
  const action = parseSpecAction(value);
  if (!action) throw new TypeError("Invalid Spec action");
  return action;
}

const PROMPTS: Readonly<Record<SpecAction["action"], (name: string) => TextPair>> = {
  implement: (name) => [`我确认按《${name}》方案开始实施。`, `I confirm: start implementing the plan “${name}”.`],
  archive: (name) => [`我确认验收并归档《${name}》方案。`, `I confirm: accept and archive the plan “${name}”.`],
  refine: (name) => [`我想调整《${name}》方案：`, `I want to change the plan “${name}”: `],
};

/** The line of an action in each language: a draft keeps the one that it was begun in. */
export function specActionPrompts(value: SpecAction): TextPair {
  const { action, title, slug } = assertSpecAction(value);
  return PROMPTS[action](title ?? slug);
}

/** The line that the user sees and sends. */
export function specActionPrompt(value: SpecAction): string {
  return inLanguage(...specActionPrompts(value));
}

const ACTION_RULES = {
  implement: "用户已明确确认按所阅读版本开始实施；只实现该变更定义的范围，仍遵守现有工具权限。",
  archive:
    "用户已明确确认验收与归档；先核对 tasks 全部完成、spec validate 无错误，并核实真实验收记录，再归档指定变更。不使用 force，不用 merge:false 放弃变更；共享知识按会话当前 Knowledge Nexil 目标与主动维护规则评估处理（无实质共享知识变化则不更新）。",
  refine: "这是用户提出的方案调整，不是实施或归档授权。先澄清调整范围，再完善该变更文档，不修改产品代码。",
} as const satisfies Record<SpecAction["action"], string>;

/** Tells the agent exactly what was approved. */
function buildSpecActionReminder(value: SpecAction): string {
  const { action, changePath, revision } = assertSpecAction(value);
  return [
    "<system-reminder>",
    "Spec action context from Ostrel's explicit user action.",
    `变更路径：${changePath}`,
    `读取版本：${revision}`,
    `操作：${action}`,
    "执行前重新读取 proposal.md、tasks.md、可选 design.md 和 deltas。读取版本是返回内容的指纹，不是 Engine 审批凭据或原子磁盘快照。",
    "如果文件已变化或无法确认仍是用户阅读的版本，停止执行、说明差异并重新请用户确认；不得将旧确认用于新内容。",
    ACTION_RULES[action],
    "仅处理明确指定的变更，不选择其他变更、不提升权限、不绕过审批，也不声称存在服务器端阶段门禁。",
    "</system-reminder>",
  ].join("\n");
}

export function createSpecInitialPart(): PromptPart {
  return { type: "text", text: "Enter spec mode.", synthetic: true, metadata: { kind: "ostrel.spec-initial" } };
}

export function createSpecActionPart(value: SpecAction): PromptPart {
  const action = assertSpecAction(value);
  return {
    type: "text",
    synthetic: true,
    text: buildSpecActionReminder(action),
    metadata: { kind: "ostrel.spec-action", ...action },
  };
}

// Blocks that older versions put into the draft. They may still stand in stored drafts.

const BLOCK_START = "[Ostrel Spec action: ";
const BLOCK_END = "[/Ostrel Spec action]";

const BLOCK_REQUESTS = {
  refine:
    "请继续完善这份变更方案，先说明待澄清事项和拟修改内容，再更新 proposal、tasks、design 或 deltas。此步骤不修改产品代码。",
  implement:
    "请准备实施这份变更：先概述当前方案、实施范围和验收标准；如果尚未取得我对当前版本的明确批准，请先向我确认，不得开始修改产品代码。仅在确认后按约定方案实施。",
  archive:
    "请准备归档这份变更：先核对 tasks 全部完成、spec validate 无错误，并核实真实的验收结果；给出将合并到当前规格的影响，取得我明确确认后才可归档。不使用 force，不用 merge:false 放弃变更，不写入或推广到 wiki。",
} as const satisfies Record<SpecAction["action"], string>;

export function buildSpecActionPromptBlock({ action, changePath, revision }: SpecAction): string {
  return [
    `${BLOCK_START}${action}]`,
    `变更路径：${changePath}`,
    `读取版本：${revision}`,
    "",
    "保持 Spec 工作流，仅处理上述明确指定的变更，不自动选择其他变更。",
    "执行前重新读取该目录下的 proposal.md、tasks.md、可选 design.md 和 deltas，并核对当前内容。读取版本是内容指纹，不是审批凭据；如果文件已变化或无法确认仍是刚才阅读的版本，先说明差异并重新请我确认。",
    BLOCK_REQUESTS[action],
    "按钮点击和这段预填文本不代表已有审批回执，不改变当前权限，不绕过工具审批。",
    BLOCK_END,
  ].join("\n");
}

/** The block at the start of a text, if it stands there untouched. */
function matchLegacySpecActionPrompt(text: string): string | undefined {
  const head = /^\[Ostrel Spec action: (refine|implement|archive)\]\n变更路径：(.+)\n读取版本：(.+)\n/.exec(text);
  const end = text.indexOf(BLOCK_END) + BLOCK_END.length;
  if (!head || end < BLOCK_END.length) return undefined;
  const [, action, changePath = "", revision] = head;
  const slug = changePath.slice(changePath.lastIndexOf("/") + 1);
  const parsed = parseSpecAction({ directory: "/legacy", sessionID: "legacy", action, changePath, slug, revision });
  const block = parsed && buildSpecActionPromptBlock(parsed);
  const rest = text.slice(end);
  const isAlone = (rest === "" || rest.startsWith("\n\n")) && !rest.includes(BLOCK_START);
  return block === text.slice(0, end) && isAlone ? block : undefined;
}

export function stripLegacySpecActionBlock(text: string): string {
  const block = matchLegacySpecActionPrompt(text);
  return block === undefined ? text : text.slice(block.length).replace(/^\n\n/, "");
}

export interface MergedRefinement {
  readonly text: string;
  /** The prompt line that the text now begins with. */
  readonly prompt: string;
}

/** Puts a refine action in front of a draft, in place of an earlier one. Nothing when an old block was edited. */
export function mergeRefineIntoDraft(
  draft: string,
  action: SpecAction,
  currentPrompt?: string,
): MergedRefinement | undefined {
  if (action.action !== "refine") return undefined;
  const prompt = specActionPrompt(action);
  const before = (rest: string) => ({ text: rest === "" ? prompt : `${prompt}\n\n${rest}`, prompt });
  if (matchLegacySpecActionPrompt(draft) !== undefined) return before(stripLegacySpecActionBlock(draft));
  if (draft.includes(BLOCK_START)) return undefined;
  if (currentPrompt && draft.startsWith(currentPrompt)) {
    return { text: prompt + draft.slice(currentPrompt.length), prompt };
  }
  return draft.startsWith(prompt) ? { text: draft, prompt } : before(draft);
}
