import { requestFailureText } from "../../i18n/requestFailures";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { Notice } from "../../ui/Notice";
import type { EngineList } from "./useEngineList";

export interface ListNoteProps extends Pick<EngineList<unknown>, "reading" | "reload"> {
  readonly isEmpty: boolean;
  /** What to say of an empty list. */
  readonly empty?: string;
}

/** Tells an empty list from one that is still read, and from one that couldn't be read. */
export function ListNote({ reading, reload, isEmpty, empty = translate("market.empty") }: ListNoteProps) {
  const { isRunning, error } = reading;
  if (error !== undefined) {
    const retry = (
      <Button size="s" onClick={() => void reload()}>
        {translate("wb.reread")}
      </Button>
    );
    return (
      <Notice tone="error" action={retry}>
        {requestFailureText(error)}
      </Notice>
    );
  }
  return isEmpty ? <p className="muted">{isRunning ? translate("market.loading") : empty}</p> : null;
}
