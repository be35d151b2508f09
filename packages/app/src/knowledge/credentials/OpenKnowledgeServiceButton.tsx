import { ExternalLink } from "lucide-react";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Button } from "../../ui/Button";
import { checkKnowledgeServiceUrl, openKnowledgeServicePage } from "./servicePage";

export interface OpenKnowledgeServiceButtonProps {
  readonly endpoint: unknown;
  readonly testID?: string;
  readonly className?: string;
  readonly disabled?: boolean;
  readonly onOpen?: () => void;
}

/** Opens the knowledge service's own page in the browser. */
export function OpenKnowledgeServiceButton(props: OpenKnowledgeServiceButtonProps) {
  const { endpoint, testID, className, disabled, onOpen } = props;
  useLocale();
  const url = checkKnowledgeServiceUrl(endpoint);
  return (
    <Button
      size="s"
      className={className}
      data-testid={testID}
      disabled={disabled}
      disabledReason={url ? undefined : translate("ws.knowledge.addressHint")}
      tip={url && translate("ws.knowledge.openHint", { url })}
      onClick={() => {
        onOpen?.();
        if (url) openKnowledgeServicePage(url);
      }}
    >
      <ExternalLink className="i i-s" />
      {translate("ws.knowledge.open")}
    </Button>
  );
}
