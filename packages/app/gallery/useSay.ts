import { useLocale } from "../src/i18n/useLocale";

/** Made-up texts of a gallery page in the language that is chosen. */
export function useSay(): (english: string, chinese: string) => string {
  const english = useLocale() === "en";
  return (en, zh) => (english ? en : zh);
}
