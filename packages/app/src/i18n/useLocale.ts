import { useSyncExternalStore } from "react";
import { getLocale, type Locale, subscribeLocale } from "./translate";

/** The current language. The view that calls it renders again when the language changes. */
export function useLocale(): Locale {
  return useSyncExternalStore(subscribeLocale, getLocale, getLocale);
}
