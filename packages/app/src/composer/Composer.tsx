import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { translate } from "../i18n/translate";
import { useLocale } from "../i18n/useLocale";
import { useRuntimeBoot } from "../runtime/provider/hooks";
import { useSessionLifecycle } from "../session/lifecycle/hooks";
import { taskLifecycleLabelKey } from "../session/lifecycle/state";
import { isFocusFree } from "../ui/keptFocus";
import { getDesktopBridge } from "../util/bridge";
import { directorySessionKey } from "../util/ids";
import { sendPageEvent } from "../util/pageEvents";
import { ComposerInput } from "./ComposerInput";
import "./Composer.css";
import { ComposerNotices } from "./ComposerNotices";
import { ComposerToolbar } from "./ComposerToolbar";
import { nextHint } from "./composerModel";
import type { ComposerProps } from "./composerProps";
import { HistoricalDraftRecovery } from "./drafts/HistoricalDraftRecovery";
import { requestKnowledgePublicationRefresh } from "./knowledge/publicationRefresh";
import { useComposer } from "./useComposer";

export type { ComposerProps } from "./composerProps";

/** The place to write to the agent. Each conversation has a draft of its own. */
export function Composer(props: ComposerProps) {
  const { directory } = useRuntimeBoot();
  return <OwnedComposer key={directorySessionKey(directory, props.sessionID)} {...props} />;
}

function OwnedComposer(props: ComposerProps) {
  const { variant = "dock", busy = false, knowledgePicker: KnowledgePicker } = props;
  const binding = useComposer(props);
  const { core } = binding;
  const { directory, sessionID } = core;
  const lifecycle = useSessionLifecycle(directory, sessionID);
  const [hint] = useState(nextHint);
  const utilitiesRef = useRef<HTMLButtonElement>(null);
  useLocale();

  useEffect(() => {
    sendPageEvent("ostrel:composer-starter-draft", { directory, sessionID, text: core.getSnapshot().text });
  }, [core, directory, sessionID]);

  // The field gets the focus, unless the user has put it elsewhere, such as into the list of conversations. This is
  // done in a layout effect, before the next key: the user may be typing while a new conversation takes this place.
  useLayoutEffect(() => {
    const editor = isFocusFree() ? core.editor() : undefined;
    const end = core.getSnapshot().text.length;
    editor?.focus();
    editor?.setSelection(end, end);
  }, [core]);

  useEffect(() => {
    if (!busy) return;
    // Runs when the work ends. It also runs when another conversation is shown: then `isShown` is false.
    return () => {
      if (core.isShown()) requestKnowledgePublicationRefresh({ directory, sessionID });
    };
  }, [core, busy, directory, sessionID]);

  return (
    <section
      className="composer"
      aria-label={sessionID === "" ? translate("composer.placeholder") : translate(taskLifecycleLabelKey(lifecycle))}
      data-testid="composer"
      data-task-lifecycle={sessionID === "" ? undefined : lifecycle}
    >
      <div className={`composer-frame ${variant}`} data-testid="composer-frame">
        {KnowledgePicker && getDesktopBridge()?.knowledge && (
          <KnowledgePicker directory={directory} sessionID={sessionID} returnFocusRef={utilitiesRef} />
        )}
        {sessionID !== "" && <HistoricalDraftRecovery directory={directory} sessionID={sessionID} />}
        <ComposerNotices binding={binding} />
        <ComposerInput binding={binding} hint={hint} />
        <ComposerToolbar binding={binding} utilitiesRef={utilitiesRef} />
      </div>
    </section>
  );
}
