import { Check, ChevronDown, Info } from "lucide-react";
import { useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { Menu, MenuItem, MenuLine } from "../../ui/Menu";
import { Spinner } from "../../ui/StateMark";
import { RUN_MODES } from "../rules/permissionLevels";
import type { ComposerBinding } from "../useComposer";
import { PermissionModeInfoDialog } from "./PermissionModeInfoDialog";
import { RUN_MODE_TEXTS } from "./runModeTexts";
import { TrustModeConfirmDialog } from "./TrustModeConfirmDialog";

/** How far the agent may go by itself: the button and its menu. */
export function RunModes({ binding }: { binding: ComposerBinding }) {
  const { core, state, permission, permissionView, facts } = binding;
  const { entry, isUnknown, sync, isBlocked, trustDialog, applying } = permissionView;
  const triggerRef = useRef<HTMLButtonElement>(null);
  const [isExplaining, setExplaining] = useState(false);
  const isDisabled = isBlocked || facts.isPlanPending;
  const { icon: Icon, name, short, hint } = RUN_MODE_TEXTS[entry];
  const unknownKey = sync.phase === "pending" ? "composer.permission.loading" : "composer.permission.unknown";
  const mode = translate(isUnknown ? unknownKey : name);
  const hasAutoPlan = state.prefs.planAutoApproval === true;
  return (
    <>
      <button
        ref={triggerRef}
        type="button"
        className="tool on run-mode"
        data-testid="composer-run-mode-trigger"
        data-mode={isUnknown ? "unknown" : entry}
        data-permission-phase={sync.phase}
        data-intent={state.prefs.executionIntent ?? "build"}
        aria-label={translate("composer.intent.label", { mode })}
        aria-haspopup="menu"
        aria-expanded={state.menu === "intent"}
        data-tip={isUnknown ? undefined : translate(hint)}
        disabled={isDisabled}
        onClick={() => core.update({ completion: undefined, menu: state.menu === "intent" ? undefined : "intent" })}
      >
        {isUnknown && sync.phase === "pending" ? <Spinner /> : <Icon className="i" />}
        <span className="tool-label">{translate(isUnknown ? unknownKey : short)}</span>
        <ChevronDown className="i i-s tool-more" />
      </button>
      {state.menu === "intent" && (
        <Menu
          label={translate("composer.intent.menu")}
          data-testid="composer-run-mode-menu"
          triggerRef={triggerRef}
          side="above"
          onClose={() => core.update({ menu: undefined })}
        >
          {RUN_MODES.map((each) => {
            const texts = RUN_MODE_TEXTS[each];
            const item = (
              <MenuItem
                key={each}
                icon={<texts.icon className="i" />}
                hint={translate(texts.hint)}
                checked={!isUnknown && each === entry}
                disabled={isDisabled}
                data-testid="composer-run-mode-item"
                data-wire-run-mode={each}
                onSelect={() => void permission.chooseMode(each)}
              >
                {translate(texts.name)}
              </MenuItem>
            );
            if (each !== "plan") return item;
            return [
              item,
              <button
                key="plan-auto"
                type="button"
                role="menuitemcheckbox"
                tabIndex={-1}
                aria-checked={hasAutoPlan}
                aria-disabled={isDisabled || undefined}
                className="item plan-auto"
                data-testid="composer-plan-auto-toggle"
                onClick={() => !isDisabled && void permission.togglePlanAutoApproval()}
              >
                <span className="check" aria-hidden="true">
                  {hasAutoPlan && <Check className="i i-s" />}
                </span>
                <span className="grow">{translate("composer.intent.planAutoApproval")}</span>
              </button>,
            ];
          })}
          <MenuLine />
          <MenuItem icon={<Info className="i" />} onSelect={() => setExplaining(true)}>
            {translate("composer.permission.learnMore")}
          </MenuItem>
        </Menu>
      )}
      {isExplaining && <PermissionModeInfoDialog onClose={() => setExplaining(false)} />}
      {trustDialog && (
        <TrustModeConfirmDialog
          busy={applying}
          error={trustDialog.error}
          onCancel={permission.cancelTrust}
          onConfirm={permission.confirmTrust}
        />
      )}
    </>
  );
}
