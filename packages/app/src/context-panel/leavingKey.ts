import { translate } from "../i18n/translate";
import { formatShortcutLabel, isApplePlatform } from "../ui/shortcuts";

/** The one key that a terminal and a page of the browser don't get: it leads out of them, to their tab. */
export function isPaneLeavingKey(event: {
  readonly key: string;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
}) {
  return event.key === "F6" && (isApplePlatform() ? event.metaKey : event.ctrlKey);
}

export const LEAVING_KEY_LABEL = formatShortcutLabel({ key: "F6", modifiers: ["mod"] });

/** The name of such a place, with the key that leads out of it. */
export function withLeavingKey(name: string): string {
  return translate("conversation.panel.leave", { name, key: LEAVING_KEY_LABEL });
}
