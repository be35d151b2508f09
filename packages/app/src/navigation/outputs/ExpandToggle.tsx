import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";

const SHOWN_ROWS = 3;

export const firstRows = <T,>(rows: readonly T[], isExpanded: boolean): readonly T[] =>
  isExpanded ? rows : rows.slice(0, SHOWN_ROWS);

export interface ExpandToggleProps {
  readonly count: number;
  readonly isExpanded: boolean;
  readonly onToggle: (isExpanded: boolean) => void;
}

/** Shows the rest of a long list. */
export function ExpandToggle({ count, isExpanded, onToggle }: ExpandToggleProps) {
  if (count <= SHOWN_ROWS) return null;
  return (
    <MoreButton
      text={translate(isExpanded ? "conversation.collapse" : "conversation.output.all")}
      count={isExpanded ? undefined : count}
      onClick={() => onToggle(!isExpanded)}
    />
  );
}

export function MoreButton(props: {
  readonly text: string;
  readonly count?: number | undefined;
  readonly onClick: () => void;
}) {
  return (
    <Button tone="quiet" size="s" className="output-more" onClick={props.onClick}>
      {props.text}
      {props.count !== undefined && (
        <span className="muted">{translate("conversation.output.count", { n: props.count })}</span>
      )}
    </Button>
  );
}
