import { CodeXml, FileText } from "lucide-react";
import { translate } from "../../i18n/translate";
import { PageHead } from "./PageHead";

const TEMPLATES = [
  { label: "ws.template.blank", hint: "ws.template.blankHint", mode: "code" },
  { text: "Code · Vite + React + TS", hint: "ws.template.reactHint", mode: "code" },
  { label: "ws.template.bid", hint: "ws.template.bidHint", mode: "doc" },
  { label: "ws.template.notes", hint: "ws.template.notesHint", mode: "doc" },
] as const;

/** Kinds of projects to begin with. */
export function TemplatePage({ onAddWorkspace }: { readonly onAddWorkspace: () => void }) {
  return (
    <div className="home-page">
      <PageHead title={translate("home.navTemplate")} hint={translate("home.templateHint")} />
      <div className="home-templates">
        {TEMPLATES.map((template) => {
          const Icon = template.mode === "code" ? CodeXml : FileText;
          return (
            <button key={template.hint} type="button" data-mode={template.mode} onClick={onAddWorkspace}>
              <Icon className="i" aria-hidden="true" />
              <strong>{"text" in template ? template.text : translate(template.label)}</strong>
              <span className="muted">{translate(template.hint)}</span>
            </button>
          );
        })}
      </div>
    </div>
  );
}
