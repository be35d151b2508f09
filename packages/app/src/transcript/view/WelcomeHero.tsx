import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import type { WorkspaceMode } from "../../state/activeSession";
import "./WelcomeHero.css";

export interface WelcomeHeroProps {
  readonly disabled?: boolean;
  readonly mode?: WorkspaceMode;
}

/** The greeting of an empty conversation. */
export function WelcomeHero({ disabled = false, mode = "code" }: WelcomeHeroProps) {
  useLocale();
  const isDoc = mode === "doc";
  return (
    <section className="code-chat-welcome" data-testid={`${mode}-chat-welcome`} aria-busy={disabled}>
      <h2 data-testid={`${mode}-chat-welcome-title`}>{translate(isDoc ? "doc.hero.title" : "hero.title")}</h2>
      <p data-testid={`${mode}-chat-welcome-subtitle`}>{translate(isDoc ? "doc.hero.subtitle" : "hero.subtitle")}</p>
    </section>
  );
}
