import {
  BUILTIN_KNOWLEDGE_ENDPOINT,
  type KnowledgeChange,
  type KnowledgeServiceReply,
} from "@ostrel/protocol/knowledge";
import { testPage } from "./page";

export const HANDBOOK = { id: `prj_${"a".repeat(36)}`, name: "Handbook", role: "editor" };
export const METHODS = { id: `prj_${"b".repeat(36)}`, name: "Methods", role: "reader" };
export const PROFILE = { endpoint: BUILTIN_KNOWLEDGE_ENDPOINT, actor: { id: "lin" } };

/** A page whose host knows one account with two projects. A test changes `account` and `answers` as it goes. */
export function knowledgeHost() {
  const account = { configuration: "saved", runtimeApply: "ready", accountVersion: 1, profile: PROFILE };
  const projects = [{ ...HANDBOOK }, { ...METHODS }];
  /** By action; an error is a refusal whose code is its message. */
  const answers: Record<string, () => unknown> = {
    "account-summary": () => account,
    "project-list": () => ({ ...PROFILE, accountVersion: account.accountVersion, summary: account, projects }),
  };
  const asked: Record<string, unknown>[] = [];
  const listeners = new Set<(change: KnowledgeChange) => void>();
  const knowledge = async (request: { readonly action: string }): Promise<KnowledgeServiceReply> => {
    asked.push(request);
    const value = await answers[request.action]?.();
    if (value instanceof Error) return { ok: false, code: value.message, message: value.message };
    return { ok: true, value: structuredClone(value) };
  };
  const page = testPage({
    bridge: {
      knowledge,
      cancelKnowledge: () => void asked.push({ action: "cancel" }),
      knowledgeWorkspaceStatus: async () => ({ ok: true, result: answers["workspace"]?.() }),
      onKnowledgeChanged(listener) {
        listeners.add(listener);
        return () => void listeners.delete(listener);
      },
    },
  });
  return {
    page,
    account,
    projects,
    answers,
    asked,
    count: (action: string) => asked.filter((request) => request["action"] === action).length,
    announce(kind: string) {
      for (const listener of listeners) listener({ kind });
    },
    /** The action isn't answered until the returned function is called. */
    hold(action: string): (value: unknown) => void {
      let release: (value: unknown) => void = () => {};
      const held = new Promise((resolve) => {
        release = resolve;
      });
      answers[action] = () => held;
      return release;
    },
  };
}
