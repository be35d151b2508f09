import { translate } from "../../i18n/translate";
import type { SettingsSectionProps } from "./AppearanceSettings";
import { SelectRow, SwitchRow } from "./SettingRow";

const COMPLETIONS = [
  { value: "never", label: "settings.notificationNever" },
  { value: "background", label: "settings.notificationBackground" },
  { value: "always", label: "settings.notificationAlways" },
] as const;

const KINDS = [
  { id: "approvals", label: "settings.notificationApprovals", hint: "settings.notificationApprovalsHint" },
  { id: "questions", label: "settings.notificationQuestions", hint: "settings.notificationQuestionsHint" },
  { id: "errors", label: "settings.notificationErrors", hint: "settings.notificationErrorsHint" },
] as const;

export function NotificationSettings({ records, writers }: SettingsSectionProps) {
  const { notifications, settings } = records;
  return (
    <>
      <SwitchRow
        label={translate("settings.notifications")}
        hint={translate("settings.notificationsHint")}
        checked={settings.notifications}
        onChange={(next) => writers.write({ notifications: next })}
      />
      <SelectRow
        label={translate("settings.notificationCompletion")}
        hint={translate("settings.notificationCompletionHint")}
        value={notifications.taskCompletion}
        options={COMPLETIONS.map(({ value, label }) => ({ value, label: translate(label) }))}
        onChange={(value) =>
          writers.writeNotifications({
            taskCompletion: COMPLETIONS.find((each) => each.value === value)?.value ?? "background",
          })
        }
      />
      {KINDS.map(({ id, label, hint }) => (
        <SwitchRow
          key={id}
          label={translate(label)}
          hint={translate(hint)}
          checked={notifications[id]}
          onChange={(next) => writers.writeNotifications({ [id]: next })}
        />
      ))}
    </>
  );
}
