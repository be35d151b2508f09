import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import "./office.css";

export interface OpenOutsideNoticeProps {
  readonly text: string;
  readonly onOpenWithSystem?: (() => void) | undefined;
}

/** Why a document isn't shown, with the way out where there is one. */
export function OpenOutsideNotice({ text, onOpenWithSystem }: OpenOutsideNoticeProps) {
  return (
    <div className="preview-notice" role="alert">
      {text}
      {onOpenWithSystem && <Button onClick={onOpenWithSystem}>{translate("preview.openWithSystem")}</Button>}
    </div>
  );
}
