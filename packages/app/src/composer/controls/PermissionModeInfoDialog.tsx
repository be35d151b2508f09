import { translate } from "../../i18n/translate";
import { Dialog } from "../../ui/Dialog";
import { PERMISSION_LEVELS } from "../../util/settingsCore";
import "./PermissionDialogs.css";
import { RUN_MODE_TEXTS } from "./runModeTexts";

/** Explains the permission levels. */
export function PermissionModeInfoDialog({ onClose }: { readonly onClose: () => void }) {
  return (
    <Dialog
      backdrop={{ "data-testid": "permission-mode-info-overlay" }}
      title={translate("composer.permission.infoTitle")}
      description={translate("composer.permission.infoSubtitle")}
      width={480}
      onClose={onClose}
    >
      <ul className="permission-levels">
        {PERMISSION_LEVELS.map((level) => {
          const { icon: Icon, name, hint } = RUN_MODE_TEXTS[level];
          return (
            <li key={level}>
              <Icon className="i" />
              <div>
                {translate(name)}
                <p className="muted">{translate(level === "trust" ? "composer.permission.trustInfoHint" : hint)}</p>
              </div>
            </li>
          );
        })}
      </ul>
      <p className="muted">{translate("composer.permission.infoNote")}</p>
    </Dialog>
  );
}
