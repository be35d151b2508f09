import { translate, translatePhrase } from "../../i18n/translate";
import type { SendQueueEntry } from "../../state/sendQueueDocument";

/** The knowledge that goes with a prompt. */
export function KnowledgeNote({ knowledge }: Pick<SendQueueEntry, "knowledge">) {
  if (!knowledge) return null;
  return (
    <small className="muted" data-tip={knowledge.endpoint}>
      {translate("conversation.knowledgeThisMessage", { name: translatePhrase(knowledge.projectName) })}
    </small>
  );
}
