import { translate } from "../i18n/translate";
import type { PromptSource } from "./pendingPrompts";

export function PromptSourceLabel({ source }: { readonly source: PromptSource | undefined }) {
  if (!source) return null;
  const { agent, description } = source;
  return (
    <span className="prompt-source cut muted">
      {agent ? translate("approval.sourceAgent", { agent, description }) : description}
    </span>
  );
}
