import { Bell, BookOpen, ChartNoAxesColumn, LifeBuoy, MessageSquare, Palette, Settings2 } from "lucide-react";
import { useRef, useState } from "react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { KnowledgeSettings } from "../../knowledge/credentials/KnowledgeSettings";
import { Dialog } from "../../ui/Dialog";
import { SearchField } from "../../ui/Field";
import "../../ui/List.css";
import { UsagePane } from "../usage/UsagePane";
import { AppearanceSettings } from "./AppearanceSettings";
import { findSettingsCategories, SETTINGS_CATEGORIES, type SettingsCategory } from "./categories";
import { DelegationSettings } from "./DelegationEditor";
import { GeneralSettings } from "./GeneralSettings";
import { NotificationSettings } from "./NotificationSettings";
import { SwitchRow } from "./SettingRow";
import "./SettingsPanel.css";
import { SupportSection } from "./Support";
import { useSettingsRecords } from "./useSettingsRecords";

export interface SettingsPanelProps {
  readonly onClose: () => void;
  readonly onOpenLogin?: (() => void) | undefined;
  readonly initialCategory?: SettingsCategory | "home" | undefined;
}

const ICONS: Readonly<Record<SettingsCategory, typeof Bell>> = {
  general: Settings2,
  appearance: Palette,
  conversation: MessageSquare,
  notifications: Bell,
  usage: ChartNoAxesColumn,
  knowledge: BookOpen,
  support: LifeBuoy,
};

/** All preferences; each change holds at once. Mount it while it is open. */
export function SettingsPanel({ onClose, onOpenLogin, initialCategory = "general" }: SettingsPanelProps) {
  useLocale();
  const pageRef = useRef<HTMLDivElement>(null);
  const closeRef = useRef<HTMLButtonElement>(null);
  const [records, writers] = useSettingsRecords();
  // The settings of the home view stand with the appearance.
  const [category, setCategory] = useState(initialCategory === "home" ? "appearance" : initialCategory);
  const [query, setQuery] = useState("");
  const [isFeedbackOpen, setFeedbackOpen] = useState(false);
  const found = findSettingsCategories(query);
  const shown = found.includes(category) ? category : found[0];
  const shownLabel = SETTINGS_CATEGORIES.find(({ id }) => id === shown)?.label;

  const section = () => {
    switch (shown) {
      case "appearance":
        return <AppearanceSettings records={records} writers={writers} />;
      case "conversation":
        return (
          <>
            <h4 className="settings-group">{translate("settings.groupReading")}</h4>
            <SwitchRow
              label={translate("settings.autoScroll")}
              hint={translate("settings.autoScrollHint")}
              checked={records.settings.autoScroll}
              onChange={(autoScroll) => writers.write({ autoScroll })}
            />
            <DelegationSettings />
          </>
        );
      case "notifications":
        return <NotificationSettings records={records} writers={writers} />;
      case "usage":
        return (
          <UsagePane
            showSidebarQuota={records.settings.showSidebarQuota === true}
            onShowSidebarQuotaChange={(showSidebarQuota) => writers.write({ showSidebarQuota })}
          />
        );
      case "support":
        return (
          <SupportSection
            feedbackOpen={isFeedbackOpen}
            onFeedbackOpenChange={setFeedbackOpen}
            onOpenLogin={onOpenLogin}
          />
        );
      default:
        return null;
    }
  };

  return (
    <Dialog
      title={translate("settings.title")}
      description={translate("settings.subtitle")}
      closeLabel={translate("settings.close")}
      className="settings"
      data-testid="settings-dialog"
      paused={isFeedbackOpen}
      inert={isFeedbackOpen}
      initialFocusRef={closeRef}
      onClose={onClose}
    >
      <nav aria-label={translate("settings.categories")}>
        <SearchField
          type="search"
          label={translate("settings.search")}
          placeholder={translate("settings.search")}
          value={query}
          onChange={(event) => setQuery(event.currentTarget.value)}
        />
        {SETTINGS_CATEGORIES.filter(({ id }) => found.includes(id)).map(({ id, label }) => {
          const Icon = ICONS[id];
          return (
            <button
              key={id}
              type="button"
              className="nav-row"
              data-testid={`settings-category-${id}`}
              aria-current={id === shown ? "page" : undefined}
              onClick={() => {
                setCategory(id);
                pageRef.current?.scrollTo(0, 0);
              }}
            >
              <Icon className="i" />
              {translate(label)}
            </button>
          );
        })}
      </nav>
      <div ref={pageRef} className="settings-page" data-category={shown}>
        {shown && shownLabel ? (
          <>
            <h3>{translate(shownLabel)}</h3>
            <p className="muted">{translate(`settings.pageHint.${shown}`)}</p>
            {/* stays mounted, so that the message about a language that couldn't be stored stays, too */}
            <div hidden={shown !== "general"}>
              <GeneralSettings />
            </div>
            {section()}
          </>
        ) : (
          <p role="status" className="muted">
            {translate("settings.noResults")}
          </p>
        )}
        <KnowledgeSettings active={shown === "knowledge"} />
      </div>
    </Dialog>
  );
}
