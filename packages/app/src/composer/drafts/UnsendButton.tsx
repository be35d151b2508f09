import { Undo2 } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useBatchedRuntimeState, useRuntime, useSseState } from "../../runtime/provider/hooks";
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

/** Takes the last message back, as long as nobody has begun to answer it. */
export function UnsendButton({ directory, sessionID, busy, blocked, onNotice }: UnsendButtonProps) {
  const { transport, actions } = useRuntime();
  const instance = useBatchedRuntimeState(({ instances }) => instances[directory]);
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
  const parts = instance?.parts ?? {};
  const message = findRetractableUserMessage({
    busy,
    blocked: blocked || queue.length > 0 || !isConnected,
    messages: instance?.messages[sessionID] ?? [],
    parts,
    sessionID,
  });
  if (!message && !isRunning) return null;

  const unsend = async () => {
    if (!message || isRunning) return;
    setRunning(true);
    const isCurrent = () => isMounted.current;
    let notice: string;
    try {
      const draft = buildHistoricalDraft(directory, sessionID, message.id, partsOf(parts, message.id));
      const retract = () => retractPrompt(transport, { directory, sessionID, messageID: message.id });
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
      disabled={!message && !isRunning}
      onClick={unsend}
    >
      <Undo2 className="i" />
    </Button>
  );
}
