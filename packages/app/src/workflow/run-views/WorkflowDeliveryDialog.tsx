import { Copy, RotateCw } from "lucide-react";
import { translate } from "../../i18n/translate";
import { Markdown } from "../../markdown/Markdown";
import { Button } from "../../ui/Button";
import { Dialog } from "../../ui/Dialog";
import { useCopyMark } from "../../ui/hooks";
import { formatWorkflowArtifactContent } from "../model/labels";
import { type DeliveryArtifactInput, useDeliveryArtifact } from "./useDeliveryArtifact";
import "./runViews.css";

export interface WorkflowDeliveryDialogProps extends DeliveryArtifactInput {
  readonly kindLabel: string;
  readonly onClose: () => void;
}

const COPY_TEXTS = { idle: undefined, copied: "wb.delivery.copied", failed: "wb.delivery.copyFailed" } as const;

/** One report of a run, to be read and copied. */
export function WorkflowDeliveryDialog(props: WorkflowDeliveryDialogProps) {
  const { delivery, kindLabel, connection, onClose } = props;
  const { artifact, error, retry } = useDeliveryArtifact(props);
  const { state, copy } = useCopyMark(Number.POSITIVE_INFINITY);
  const text = artifact && formatWorkflowArtifactContent(artifact);
  const isSynced = connection === "synced";
  const copyText = COPY_TEXTS[state];
  return (
    <Dialog
      title={<span data-tip={delivery.title}>{delivery.title}</span>}
      closeLabel={translate("wb.delivery.close")}
      width={680}
      onClose={onClose}
      data-testid="workflow-delivery"
      className="workflow-delivery"
      actions={
        <>
          <span className="muted grow">
            {kindLabel}
            {artifact?.format === "json" && " · JSON"}
          </span>
          <span role="status">{copyText && translate(copyText)}</span>
          <Button
            tone="quiet"
            icon
            aria-label={translate("wb.delivery.copy")}
            tip={translate("wb.delivery.copy")}
            disabled={text === undefined}
            onClick={() => text !== undefined && void copy(text)}
          >
            <Copy className="i" />
          </Button>
        </>
      }
    >
      {text === undefined ? (
        <div className="workflow-delivery-notice" role="status">
          <p>{translate(error ?? (isSynced ? "wb.delivery.loading" : "wb.delivery.reconnect"))}</p>
          {error && (
            <Button
              tone="quiet"
              icon
              aria-label={translate("wb.delivery.reload")}
              tip={translate("wb.delivery.reload")}
              disabled={!isSynced}
              onClick={retry}
            >
              <RotateCw className="i" />
            </Button>
          )}
        </div>
      ) : artifact?.format === "json" ? (
        <pre>{text}</pre>
      ) : (
        <Markdown text={text} inert />
      )}
    </Dialog>
  );
}
