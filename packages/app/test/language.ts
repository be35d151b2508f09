import { onTestFinished } from "vitest";
import { setLocale } from "../src/i18n/translate";
import { testPage } from "./page";

/** Texts in English until the test ends. */
export function speakEnglish(): void {
  testPage();
  setLocale("en");
  onTestFinished(() => {
    setLocale("zh-CN");
  });
}
