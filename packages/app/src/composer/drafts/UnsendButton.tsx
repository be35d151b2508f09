import { Undo2 } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useRuntime, useRuntimeSelector, useSseState } from "../../runtime/provider/hooks";
import { useSessionQueue } from "../../state/sendQueue";
import { partsOf } from "../../thread/models/records";
import { Button } from "../../ui/Button";
import { buildHistoricalDraft, findRetractableUserMessage, retractWithDraftSaved } from "./historicalDraft";
import { historicalDraftErrorMessage, PromptRetractError } from "./historicalDraftError";
import { retractPrompt } from "./retract";

const RESULT_TEXTS = {
  restored: "已撤回本次发送，原输入已恢复。",
  retained: "已撤回本次发送。原输入已保留，可在恢复入口插入；当前草稿未被覆盖。",
} as const;

export interface UnsendButtonProps {
  readonly directory: string;
  readonly sessionID: string;
  readonly busy: boolean;
  readonly blocked: boolean;
  readonly onNotice: (notice: string) => void;
}

/** Takes the last message back, as long as the agent hasn't begun to answer it. */
export function UnsendButton({ directory, sessionID, busy, blocked, onNotice }: UnsendButtonProps) {
  const { transport, actions, store } = useRuntime();
  const isConnected = useSseState() === "connected";
  const queue = useSessionQueue(directory, sessionID);
  const [isRunning, setRunning] = useState(false);
  const isMounted = useRef(true);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  const isBlocked = blocked || queue.length > 0 || !isConnected;
  const messageID = useRuntimeSelector(
    ({ instances }) => {
      const { messages, parts = {} } = instances[directory] ?? {};
      const input = { busy, blocked: isBlocked, messages: messages?.[sessionID] ?? [], parts, sessionID };
      return findRetractableUserMessage(input)?.id;
    },
    [directory, sessionID, busy, isBlocked],
  );
  if (!messageID && !isRunning) return null;

  const unsend = async () => {
    if (!messageID || isRunning) return;
    setRunning(true);
    const isCurrent = () => isMounted.current;
    let notice: string;
    try {
      const parts = partsOf(store.get().instances[directory]?.parts ?? {}, messageID);
      const draft = buildHistoricalDraft(directory, sessionID, messageID, parts);
      const retract = () => retractPrompt(transport, { directory, sessionID, messageID });
      notice = RESULT_TEXTS[await retractWithDraftSaved({ draft, retract, isCurrent })];
    } catch (error) {
      notice = error instanceof PromptRetractError ? error.message : historicalDraftErrorMessage(error);
    }
    if (isCurrent()) {
      onNotice(notice);
      setRunning(false);
    }
    // The conversation shows what the engine has; if that can't be read now, its events tell later.
    actions.hydrateSession(directory, sessionID).catch(() => {});
  };
  return (
    <Button
      icon
      data-testid="composer-unsend"
      aria-label={translate("conversation.unsend")}
      tip={translate("conversation.unsendHint")}
      busy={isRunning}
      disabled={!messageID && !isRunning}
      onClick={unsend}
    >
      <Undo2 className="i" />
    </Button>
  );
}
