import { Suspense } from "react";
import { setComposerRunTarget } from "../queue/continuations";
import { submitToCloud } from "../submission/submit";
import type { ComposerBinding } from "../useComposer";

/** Shown because a cloud task takes only text: attachments would be left out without a word. */
const ATTACHMENTS_STAY = "云端任务暂不支持附件，请移除附件后再发送";

/** The switch between this computer and the cloud, where the composer was given one. */
export function CloudSlot({ binding: { core, props, state, facts } }: { readonly binding: ComposerBinding }) {
  const { directory, sessionID } = core;
  const { cloud } = props;
  if (!cloud) return null;
  return (
    <Suspense fallback={null}>
      <cloud.Control
        sessionID={sessionID}
        busy={facts.busy}
        blocked={facts.attachmentCount > 0 ? ATTACHMENTS_STAY : undefined}
        target={facts.isCloud ? "cloud" : "local"}
        onTargetChange={(target) => setComposerRunTarget(directory, sessionID, target)}
        request={state.cloudRequest}
        onRequestHandled={() => core.update({ cloudRequest: undefined })}
        onReady={(text, repository) => void submitToCloud(core, text, repository)}
      />
    </Suspense>
  );
}
