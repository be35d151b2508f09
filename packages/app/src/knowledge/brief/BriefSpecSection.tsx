import { translate } from "../../i18n/translate";
import { HandDrawnIcon } from "../../ui/sketch/HandDrawnIcon";
import { TallyMarks } from "../../ui/sketch/TallyMarks";
import type { SpecIssue, SpecOverview } from "../spec/overview";
import { RequirementNote } from "./BriefNotes";
import { BriefSection } from "./BriefSection";

/** The last error about it, else the last warning. */
function issueAbout(issues: readonly SpecIssue[], name: string): SpecIssue | undefined {
  const own = issues.filter(({ target }) => target === name);
  return own.findLast(({ severity }) => severity === "error") ?? own.at(-1);
}

/** Documents may say the same twice; a repeated entry gets a key of its own. */
function keyed<T>(items: readonly T[], keyOf: (item: T) => string): (readonly [string, T])[] {
  return items.map((item, index) => [`${index} ${keyOf(item)}`, item]);
}

/** The change that is being worked on: why, what, its requirements, and what comes next. */
export function BriefSpecSection({ overview }: { readonly overview: SpecOverview }) {
  const { slug, phase, why, what, requirements, artifacts, tasks, next, validation } = overview;
  const { errors, warnings, issues } = validation;
  return (
    <BriefSection
      icon="clip"
      title={translate("brief.spec.section")}
      note={
        <>
          <code>{slug}</code> · {translate(`brief.phase.${phase}`)}
        </>
      }
    >
      <p>
        <b>{translate("brief.why.k")}</b> {why}
      </p>
      <ol className="brief-what">
        {keyed(what, String).map(([key, text]) => (
          <li key={key}>{text}</li>
        ))}
      </ol>
      <h3 className="brief-line">
        {translate("brief.wall.title")}
        <span className="muted">
          {translate("brief.wall.meta", { n: requirements.length, m: artifacts.deltas.length })}
        </span>
      </h3>
      <ul className="brief-wall">
        {keyed(requirements, ({ cap, kind, name }) => `${cap} ${kind} ${name}`).map(([key, item]) => (
          <RequirementNote key={key} item={item} issue={issueAbout(issues, item.name)} />
        ))}
      </ul>
      <p className="brief-line">
        <b>{translate("brief.tasks.k")}</b>
        <TallyMarks {...tasks} />
        <span className="num">
          {tasks.done} / {tasks.total}
        </span>
      </p>
      <p className="brief-line">
        <HandDrawnIcon name="arrow" />
        <b>{translate("brief.next.k")}</b>
        <span className="grow">{next}</span>
      </p>
      {issues.length > 0 && (
        <>
          <h3 className="brief-line">
            {translate("brief.issues.head", { e: errors, w: warnings })}
            <em className="muted">spec validate</em>
          </h3>
          <ul className="brief-issues">
            {keyed(issues, ({ code }) => code).map(([key, { severity, target, message, code }]) => (
              <li key={key} data-issue={severity}>
                <HandDrawnIcon name={severity === "error" ? "cross" : "squig"} size={14} /> <b>{target}</b> {message}{" "}
                <code className="muted">{code}</code>
              </li>
            ))}
          </ul>
        </>
      )}
    </BriefSection>
  );
}
