import type { MessageKey } from "../../i18n/catalogue";
import { getLocale, translate } from "../../i18n/translate";

export const SETTINGS_CATEGORIES = [
  { id: "general", label: "settings.categoryGeneral" },
  { id: "appearance", label: "settings.categoryAppearance" },
  { id: "conversation", label: "settings.categoryConversation" },
  { id: "notifications", label: "settings.categoryNotifications" },
  { id: "usage", label: "settings.categoryUsage" },
  { id: "knowledge", label: "settings.categoryKnowledge" },
  { id: "support", label: "settings.categorySupport" },
] as const satisfies readonly { readonly id: string; readonly label: MessageKey }[];

export type SettingsCategory = (typeof SETTINGS_CATEGORIES)[number]["id"];

/** Texts by which the search also finds a category. */
const SETTINGS_SEARCH_KEYWORDS: Readonly<Record<SettingsCategory, readonly MessageKey[]>> = {
  general: ["settings.language", "settings.languageHint"],
  appearance: [
    "settings.theme",
    "settings.preferredLightTheme",
    "settings.preferredDarkTheme",
    "settings.autoTheme",
    "settings.interfaceFont",
    "settings.conversationFont",
    "settings.categoryHome",
    "settings.homeProjectView",
    "settings.galaxyStyle",
    "settings.weatherInfo",
    "settings.weatherCity",
    "settings.weatherFx",
  ],
  conversation: [
    "settings.autoScroll",
    "delegation.title",
    "delegation.task",
    "delegation.workflow",
    "delegation.hint",
  ],
  notifications: [
    "settings.notificationCompletion",
    "settings.notificationApprovals",
    "settings.notificationQuestions",
    "settings.notifications",
  ],
  usage: ["ws.quota.heading", "ws.usage.tokens", "settings.showSidebarQuota"],
  knowledge: ["settings.knowledgeTitle", "settings.knowledgeToken", "settings.knowledgeRefresh"],
  support: ["acct.help", "acct.bug", "tb.about"],
};

/** The categories that hold the text, in the language of the page. */
export function findSettingsCategories(query: string): readonly SettingsCategory[] {
  const lower = (text: string) => text.toLocaleLowerCase(getLocale());
  const needle = lower(query.trim());
  return SETTINGS_CATEGORIES.filter(({ id, label }) =>
    [label, ...SETTINGS_SEARCH_KEYWORDS[id]].some((key) => lower(translate(key)).includes(needle)),
  ).map(({ id }) => id);
}
