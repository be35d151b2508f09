import { useEffect, useMemo, useRef, useState } from "react";
import { footerCopyText } from "../../session/turns/footers";
import { visibleTextOfParts } from "../../thread/models/revertPoint";
import { useLatest } from "../../ui/hooks";
import type { MessageActions } from "../rows/base/surroundings";
import type { ThreadModel } from "./useThreadModel";

const COPIED_MARK_MS = 1400;

export interface MessageMarks {
  readonly copiedMessageID: string | undefined;
  readonly copyErrorMessageID: string | undefined;
}

export interface CopyAndFork {
  readonly actions: MessageActions;
  readonly marks: MessageMarks;
  readonly isForking: boolean;
}

export function useCopyAndFork(input: {
  readonly model: ThreadModel;
  /** Part of the message isn't loaded, so it can't be copied whole. */
  readonly isPartial: (messageID: string) => boolean;
  /** Forks the conversation at an answer. A failure is shown before it rejects. */
  readonly onForkAnswer: ((messageID: string) => Promise<void>) | undefined;
  readonly forkInFlight: boolean;
}): CopyAndFork {
  const latest = useLatest(input);
  const [copied, setCopied] = useState<{ readonly id: string; readonly failed: boolean }>();
  const [isForking, setForking] = useState(false);
  const copies = useRef(0);
  const forks = useRef(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(
    () => () => {
      copies.current += 1;
      clearTimeout(timer.current);
    },
    [],
  );
  const canFork = input.onForkAnswer !== undefined;

  const actions = useMemo((): MessageActions => {
    const copyUserMessage = (id: string, text: string) => {
      copies.current += 1;
      const mine = copies.current;
      setCopied(undefined);
      const show = (failed: boolean) => {
        // Not if something else was copied since, or the view is gone.
        if (mine !== copies.current) return;
        setCopied({ id, failed });
        clearTimeout(timer.current);
        if (!failed) timer.current = setTimeout(() => setCopied(undefined), COPIED_MARK_MS);
      };
      const writing = text === "" ? Promise.reject() : (navigator.clipboard?.writeText(text) ?? Promise.reject());
      writing.then(
        () => show(false),
        () => show(true),
      );
    };
    const forkAnswer = async (id: string) => {
      const { onForkAnswer, forkInFlight } = latest.current;
      if (!onForkAnswer || forkInFlight || forks.current) return;
      forks.current = true;
      setForking(true);
      await onForkAnswer(id).catch(() => {}); // the parent already shows why it failed
      forks.current = false;
      setForking(false);
    };
    return {
      copyUserMessage,
      copyAnswer(id, parts) {
        const { model, isPartial } = latest.current;
        const group = model.messageIDsByFooter.get(id);
        if ((group ?? [id]).some(isPartial)) return;
        copyUserMessage(id, group ? footerCopyText(group, model.viewParts) : visibleTextOfParts(parts));
      },
      forkAnswer: canFork ? forkAnswer : undefined,
    };
  }, [latest, canFork]);
  const marks = {
    copiedMessageID: copied?.failed === false ? copied.id : undefined,
    copyErrorMessageID: copied?.failed ? copied.id : undefined,
  };
  return { actions, marks, isForking };
}
