import type { FileStatusEntry } from "@ostrel/protocol/engine";
import { translate } from "../../i18n/translate";
import { useStableRuntimeSelector } from "../../runtime/provider/hooks";
import { BriefSection } from "./BriefSection";

const BRIEF_WORKING_SET_LIMIT = 8;
const MARKS = { added: "+", deleted: "−", modified: "~" } as const;

const linesOf = ({ added, removed }: FileStatusEntry) => (added ?? 0) + (removed ?? 0);

/** The uncommitted files with the most changed lines. */
export function BriefWorkingSet({ directory }: { readonly directory: string }) {
  const files = useStableRuntimeSelector(({ instances }) => instances[directory]?.fileStatus, [directory]);
  if (!files?.length) return null;
  const shown = files.toSorted((a, b) => linesOf(b) - linesOf(a)).slice(0, BRIEF_WORKING_SET_LIMIT);
  const rest = files.length - shown.length;
  return (
    <BriefSection
      icon="clip"
      title={translate("brief.working.title")}
      note={translate("brief.files", { n: files.length })}
    >
      <ul className="brief-files">
        {shown.map(({ path, status, added, removed }) => (
          <li key={path}>
            <code>{MARKS[status] ?? MARKS.modified}</code>
            <code className="cut grow" data-tip={path}>
              {path}
            </code>
            {added ? <ins className="num">+{added}</ins> : null}
            {removed ? <del className="num">−{removed}</del> : null}
          </li>
        ))}
        {rest > 0 && <li className="muted">{translate("brief.working.more", { n: rest })}</li>}
      </ul>
    </BriefSection>
  );
}
