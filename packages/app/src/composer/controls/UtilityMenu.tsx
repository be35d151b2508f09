import { BookOpen, Brain, FileText, FolderPlus, Paperclip, Plus, Target } from "lucide-react";
import { type ChangeEvent, type RefObject, useRef } from "react";
import { translate } from "../../i18n/translate";
import { openWorkspaceKnowledgePicker } from "../../state/knowledgeLink";
import { Menu, MenuHead, MenuItem, MenuLine } from "../../ui/Menu";
import { getDesktopBridge } from "../../util/bridge";
import { sendPageEvent } from "../../util/pageEvents";
import { addFiles, addFolder } from "../files/intake";
import type { ComposerBinding } from "../useComposer";

export interface UtilityMenuProps {
  readonly binding: ComposerBinding;
  readonly triggerRef: RefObject<HTMLButtonElement | null>;
}

/** The "+" button: what can go along with a prompt, and what else it can be for. */
export function UtilityMenu({ binding, triggerRef }: UtilityMenuProps) {
  const { core, state, facts, intents } = binding;
  const { directory } = core;
  const fileRef = useRef<HTMLInputElement>(null);
  const isOpen = state.menu === "utilities";
  const isHeld = facts.isSubmitting || facts.isPlanPending;
  const isGoalActive = core.isGoalActive();
  const takeFiles = (event: ChangeEvent<HTMLInputElement>) => {
    const files = [...(event.currentTarget.files ?? [])];
    // So that the same file can be chosen again.
    event.currentTarget.value = "";
    if (files.length > 0) addFiles(core, files);
    core.focusField();
  };
  return (
    <>
      <button
        ref={triggerRef}
        type="button"
        className="tool icon"
        data-testid="composer-plus"
        aria-label={translate("composer.more")}
        data-tip={translate("composer.more")}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        disabled={facts.readOnly}
        onClick={() => core.update({ completion: undefined, menu: isOpen ? undefined : "utilities" })}
      >
        <Plus className="i" />
      </button>
      <input ref={fileRef} type="file" multiple hidden data-testid="composer-attach-doc" onChange={takeFiles} />
      {isOpen && (
        <Menu
          label={translate("composer.utilities")}
          data-testid="composer-utility-menu"
          triggerRef={triggerRef}
          side="above"
          onClose={() => core.update({ menu: undefined })}
        >
          <MenuHead>{translate("composer.utilities")}</MenuHead>
          <MenuItem
            icon={<Paperclip className="i" />}
            data-testid="composer-action-attach"
            title={translate("composer.attachDoc")}
            onSelect={() => fileRef.current?.click()}
          >
            {translate("composer.attach")}
          </MenuItem>
          <MenuItem
            icon={<FolderPlus className="i" />}
            data-testid="composer-action-attach-dir"
            title={translate("composer.attachDirWhy")}
            onSelect={() => {
              addFolder(core);
              core.focusField();
            }}
          >
            {translate("composer.attachDir")}
          </MenuItem>
          {getDesktopBridge()?.knowledge && (
            <MenuItem
              icon={<BookOpen className="i" />}
              data-testid="composer-action-knowledge"
              disabled={isHeld}
              onSelect={() => openWorkspaceKnowledgePicker({ directory })}
            >
              {translate("conversation.useKnowledge")}
            </MenuItem>
          )}
          <MenuItem
            icon={<Brain className="i" />}
            data-testid="composer-action-memory"
            onSelect={() => sendPageEvent("ostrel:open-memory", { trigger: triggerRef.current })}
          >
            {translate("memory.title")}
          </MenuItem>
          <MenuLine />
          <MenuItem
            icon={<Target className="i" />}
            data-testid="pill-goal"
            disabled={isHeld}
            onSelect={intents.startGoalDraft}
          >
            {translate("goal.title")}
          </MenuItem>
          <MenuItem
            icon={<FileText className="i" />}
            data-testid="composer-action-spec"
            title={translate("composer.intent.specHint")}
            disabled={isHeld}
            disabledReason={isGoalActive ? translate("composer.workflow.pauseGoalForSpec") : undefined}
            onSelect={() => intents.switchTo("spec")}
          >
            {translate("composer.intent.spec")}
          </MenuItem>
        </Menu>
      )}
    </>
  );
}
