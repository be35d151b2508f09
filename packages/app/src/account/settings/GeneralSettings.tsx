import { useState } from "react";
import { setLocale, translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Notice } from "../../ui/Notice";
import { SelectRow } from "./SettingRow";

const LANGUAGES = [
  { value: "zh-CN", label: "简体中文", lang: "zh-CN" },
  { value: "en", label: "English", lang: "en" },
];

export function GeneralSettings() {
  const locale = useLocale();
  const [hasFailed, setFailed] = useState(false);
  return (
    <>
      <SelectRow
        data-testid="settings-language"
        label={translate("settings.language")}
        hint={translate("settings.languageHint")}
        value={locale}
        options={LANGUAGES}
        onChange={(value) => setFailed(!setLocale(value === "en" ? "en" : "zh-CN"))}
      />
      {hasFailed && <Notice tone="error">{translate("settings.languageSaveFailed")}</Notice>}
    </>
  );
}
