import { isValidDelegationMetadata } from "@ostrel/protocol/delegation";
import { describeDelegation } from "../../composer/rules/models";
import { translate } from "../../i18n/translate";
import { useLocale } from "../../i18n/useLocale";
import { Disclosure } from "../../ui/Disclosure";

export interface SubagentDelegationEvidenceProps {
  readonly value: unknown;
  readonly failed?: boolean | undefined;
}

/** Which model the task asked for, and which one the engine recorded. */
export function SubagentDelegationEvidence({ value, failed = false }: SubagentDelegationEvidenceProps) {
  useLocale();
  const metadata = isValidDelegationMetadata(value) ? value : undefined;
  const effective = metadata?.effective;
  const summary = !metadata
    ? translate("taskNavigation.modelUnknown")
    : effective?.status === "resolved"
      ? translate("taskNavigation.modelResolved", { model: effective.model.modelID })
      : translate("taskNavigation.modelRequested", { model: metadata.requested.model.modelID });
  return (
    <Disclosure
      data-testid="subagent-delegation"
      summary={failed ? `${summary} · ${translate("taskNavigation.modelFailed")}` : summary}
    >
      <p>{describeDelegation(value, failed)}</p>
      {effective && (
        <p>
          {translate("taskNavigation.modelEffective", {
            model: `${effective.model.providerID}/${effective.model.modelID}`,
            variant: effective.variant ?? translate("helpers.delegation.defaultVariant"),
            status: translate(
              effective.status === "resolved" ? "helpers.delegation.resolved" : "helpers.delegation.validated",
            ),
          })}
        </p>
      )}
    </Disclosure>
  );
}
