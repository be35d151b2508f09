import { type RefObject, useRef } from "react";
import { getLocale } from "../i18n/translate";
import { CloudSlot } from "./controls/CloudSlot";
import { IntentChips } from "./controls/IntentChips";
import { ModelControls } from "./controls/ModelControls";
import { RunModes } from "./controls/RunModes";
import { UtilityMenu } from "./controls/UtilityMenu";
import { useToolbarFit } from "./controls/useToolbarFit";
import { modelInUse } from "./rules/models";
import type { ComposerBinding } from "./useComposer";

export interface ComposerToolbarProps {
  readonly binding: ComposerBinding;
  readonly utilitiesRef: RefObject<HTMLButtonElement | null>;
}

/** How the next prompt runs; it stands below the box. */
export function ComposerToolbar({ binding, utilitiesRef }: ComposerToolbarProps) {
  const { core, state, permissionView, ultra } = binding;
  const { prefs, goalDraft } = state;
  const rowRef = useRef<HTMLDivElement>(null);
  const { entry, isUnknown, sync } = permissionView;
  useToolbarFit(
    rowRef,
    JSON.stringify([
      getLocale(),
      modelInUse(prefs, core.instance()?.providers),
      prefs.executionIntent,
      goalDraft,
      entry,
      isUnknown && sync.phase,
      ultra.supported,
    ]),
  );
  return (
    <div className="composer-toolbar" data-testid="composer-toolbar">
      <div ref={rowRef} className="composer-control-primary" data-testid="composer-control-primary">
        <UtilityMenu binding={binding} triggerRef={utilitiesRef} />
        <RunModes binding={binding} />
        <IntentChips binding={binding} />
        <CloudSlot binding={binding} />
        <span className="composer-toolbar-space" />
        <ModelControls binding={binding} />
      </div>
    </div>
  );
}
