import { Check, FileText } from "lucide-react";
import type { ReactNode } from "react";
import type { MessageKey } from "../../i18n/catalogue";
import { translate } from "../../i18n/translate";
import { Markdown } from "../../markdown/Markdown";
import { Disclosure } from "../../ui/Disclosure";
import { KnowledgePublicationStatus } from "../link/KnowledgePublicationStatus";
import type { PublicationTarget } from "../link/publicationCheck";
import { requirementBodies, type SpecChangeDetail } from "./changes";
import { flowingText, markdownSectionLines, readPublicationTarget, type SpecKind } from "./document";

export interface SpecPublication extends PublicationTarget {
  readonly projectName?: string | undefined;
}

const KINDS: Readonly<Record<SpecKind, MessageKey>> = {
  ADDED: "wb.spec.added",
  MODIFIED: "wb.spec.modified",
  REMOVED: "wb.spec.removed",
  RENAMED: "wb.spec.renamed",
};

function Section({ title, note, children }: { title: string; note?: string | undefined; children: ReactNode }) {
  return (
    <section>
      <h3>
        {title}
        {note && <span className="muted">{note}</span>}
      </h3>
      {children}
    </section>
  );
}

const Text = ({ text }: { readonly text: string }) => <Markdown text={flowingText(text)} className="spec-text" />;

/** The whole text of the proposal: the user must be able to read all of it before confirming the change. */
export function SpecContent({ detail }: { readonly detail: SpecChangeDetail }) {
  const read = (title: string) =>
    markdownSectionLines(detail.documents.proposal ?? "", title)
      .join("\n")
      .trim();
  const [why, what] = [read("Why"), read("What Changes")];
  return (
    <Section title={translate("wb.spec.content")}>
      {why ? <Text text={why} /> : <p className="muted">{translate("wb.spec.noWhy")}</p>}
      {what && (
        <div className="spec-what">
          <Text text={what} />
        </div>
      )}
    </Section>
  );
}

export function SpecRequirements({ detail }: { readonly detail: SpecChangeDetail }) {
  const { requirements } = detail.overview;
  const bodies = requirementBodies(detail);
  return (
    <Section
      title={translate("wb.spec.requirements")}
      note={translate("wb.spec.requirementCount", { count: requirements.length })}
    >
      {requirements.length === 0 && <p className="muted">{translate("wb.spec.noRequirements")}</p>}
      {requirements.map(({ name, kind, cap, scenarios }, index) => {
        const body = bodies[index];
        const hasContract = kind === "ADDED" || kind === "MODIFIED";
        const facts = [cap, hasContract && translate("wb.spec.scenarioCount", { count: scenarios })];
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: a delta may name a requirement twice
          <div key={`${index} ${name}`} className="spec-requirement">
            <p>
              <span className="spec-kind" data-kind={kind}>
                {translate(KINDS[kind])}
              </span>
              <b>{name}</b>
            </p>
            <p className="muted">{facts.filter(Boolean).join(" · ")}</p>
            {body ? (
              <Disclosure
                summary={translate("wb.spec.contract")}
                toggle={{ "aria-label": translate("wb.spec.showRequirement", { name }) }}
              >
                <Text text={body} />
              </Disclosure>
            ) : (
              hasContract && <p className="muted">{translate("wb.spec.noBody")}</p>
            )}
          </div>
        );
      })}
    </Section>
  );
}

export function SpecTasks({ detail }: { readonly detail: SpecChangeDetail }) {
  const { taskItems, overview } = detail;
  return (
    <Section title={translate("wb.spec.implementation")} note={translate("wb.spec.tasks", overview.tasks)}>
      {taskItems.length === 0 && <p className="muted">{translate("wb.spec.noTasks")}</p>}
      <ul className="spec-tasks">
        {taskItems.map(({ label, done }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the same task may stand there twice
          <li key={`${index} ${label}`}>
            <span
              role="checkbox"
              aria-checked={done}
              aria-disabled="true"
              aria-label={label}
              tabIndex={-1}
              className="check"
            >
              <Check className="i" />
            </span>
            <span>{label}</span>
          </li>
        ))}
      </ul>
    </Section>
  );
}

/** The heading repeats the section's; a record that is nothing but a heading stays whole. */
function knowledgeText(text: string): string {
  const whole = text.trim();
  return whole.replace(/^#\s[^\n]*(?:\n\s*)*/, "").trim() || whole;
}

export function SpecKnowledge(props: {
  readonly detail: SpecChangeDetail;
  readonly publication: SpecPublication | undefined;
}) {
  const { detail, publication } = props;
  const text = knowledgeText(detail.knowledge ?? "");
  if (text === "") return null;
  const target = readPublicationTarget(detail.knowledge);
  const own = target !== null && publication?.projectId === target ? publication : undefined;
  return (
    <Section title={translate("wb.spec.knowledge")}>
      {target && (
        <p className="muted">
          {own?.projectName ? `${own.projectName} · ${target}` : translate("wb.spec.knowledgeTarget", { id: target })}
        </p>
      )}
      <Text text={text} />
      {own && (
        <KnowledgePublicationStatus
          directory={own.directory}
          projectId={own.projectId}
          endpoint={own.endpoint}
          actorID={own.actorID}
          accountVersion={own.accountVersion}
        />
      )}
    </Section>
  );
}

export function SpecFileList(props: {
  readonly detail: SpecChangeDetail;
  readonly onOpenFile: (path: string) => void;
}) {
  const { ref, documents, knowledge } = props.detail;
  const present = [
    ["proposal.md", documents.proposal],
    ["design.md", documents.design],
    ["tasks.md", documents.tasks],
    ["knowledge.md", knowledge],
  ] as const;
  const files = [
    ...present.flatMap(([name, text]) => (text === null ? [] : [`${ref.path}/${name}`])),
    ...documents.deltas.map(({ path }) => path),
  ];
  return (
    <Section title={translate("wb.spec.files")}>
      {files.length === 0 && <p className="muted">{translate("wb.spec.noFiles")}</p>}
      {files.map((path) => {
        const name = path.slice(ref.path.length + 1);
        return (
          <button
            key={path}
            type="button"
            className="spec-file"
            aria-label={translate("wb.open", { name })}
            onClick={() => props.onOpenFile(path)}
          >
            <FileText className="i i-s" />
            <span className="cut">{name}</span>
          </button>
        );
      })}
    </Section>
  );
}

export function SpecValidation({ detail }: { readonly detail: SpecChangeDetail }) {
  const { errors, warnings, issues } = detail.overview.validation;
  const state = errors > 0 ? translate("wb.spec.errors", { count: errors }) : translate("wb.spec.valid");
  return (
    <Disclosure
      summary={
        <>
          {translate("wb.spec.validation")}
          <span className="muted">
            {state}
            {warnings > 0 && translate("wb.spec.warnings", { count: warnings })}
          </span>
        </>
      }
    >
      <p className="muted">{translate("wb.spec.validationHint")}</p>
      <ul>
        {issues.map(({ code, target, message }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a requirement may fail the same rule twice
          <li key={`${index} ${code}`}>
            {message} <small className="muted">{target}</small>
          </li>
        ))}
      </ul>
    </Disclosure>
  );
}
