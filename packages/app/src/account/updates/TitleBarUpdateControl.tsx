import { RefreshCw } from "lucide-react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { BrandMark } from "../../ui/brand/BrandMark";
import type { UpdateControlModel } from "./store";

export interface TitleBarUpdateControlProps {
  readonly visible: boolean;
  readonly model: UpdateControlModel;
  readonly dialogOpen: boolean;
  readonly showDialog: () => void;
  readonly check: () => void;
}

function textsOf(model: UpdateControlModel): { readonly label: string; readonly tip: string } {
  const same = (text: string) => ({ label: text, tip: text });
  switch (model.kind) {
    case "available":
    case "downloaded": {
      const { version } = model;
      const tip = translate(model.kind === "available" ? "update.available" : "update.ready", { version });
      return { label: translate("update.detailsLabel", { version }), tip };
    }
    case "downloading":
      return same(
        model.percent === undefined
          ? translate("update.downloadingPending")
          : translate("update.downloading", { percent: model.percent }),
      );
    case "cancelling":
      return same(translate("ws.update.cancelling"));
    case "retry":
    case "checking":
      return same(translate("ws.update.status"));
    default:
      return same(translate("update.check"));
  }
}

/** The way to the updates where no rail shows one. */
export function TitleBarUpdateControl(props: TitleBarUpdateControlProps) {
  const { visible, model, dialogOpen, showDialog, check } = props;
  if (!visible) return null;
  const { label, tip } = textsOf(model);
  const percent = model.kind === "downloading" ? model.percent : undefined;
  return (
    <>
      <Button
        tone="quiet"
        size="s"
        icon={model.kind !== "downloading"}
        data-testid="update-control"
        data-state={model.kind}
        aria-label={label}
        tip={tip}
        onClick={model.kind === "check" ? check : showDialog}
      >
        {model.kind === "checking" ? <BrandMark size={16} busy /> : <RefreshCw className="i" />}
        {percent !== undefined && <span className="badge plain">{percent}</span>}
      </Button>
      {model.kind === "checking" && (
        <span className="sr" role="status">
          {translate("update.checking")}
        </span>
      )}
      {model.kind === "downloading" && !dialogOpen && (
        <span
          className="sr"
          role="progressbar"
          aria-label={label}
          aria-valuemin={0}
          aria-valuemax={100}
          aria-valuenow={percent}
        />
      )}
    </>
  );
}
