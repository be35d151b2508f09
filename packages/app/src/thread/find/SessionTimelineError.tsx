import { History, X } from "lucide-react";
import { type ReactNode, useId, useRef } from "react";
import { translate } from "../../i18n/translate";
import { Button } from "../../ui/Button";
import { DialogFrame } from "../../ui/Dialog";
import "../../ui/Dialog.css";
import { FeatureErrorBoundary } from "../../ui/FeatureErrorBoundary";

/** Stands in place of the session's timeline when that can't be drawn. */
export function SessionTimelineErrorDialog({ onClose }: { onClose: () => void }) {
  const titleID = useId();
  const closeRef = useRef<HTMLButtonElement>(null);
  return (
    <DialogFrame
      data-testid="session-timeline-error"
      aria-labelledby={titleID}
      initialFocusRef={closeRef}
      onClose={onClose}
    >
      <header>
        <h2 id={titleID} className="grow">
          <History className="i" /> {translate("timeline.title")}
        </h2>
        <Button
          ref={closeRef}
          tone="quiet"
          icon
          data-testid="session-timeline-error-close"
          aria-label={translate("timeline.close")}
          onClick={onClose}
        >
          <X className="i" />
        </Button>
      </header>
      <p className="dialog-body" role="alert">
        {translate("timeline.loadError")}
      </p>
    </DialogFrame>
  );
}

export function SessionTimelineErrorBoundary({ onClose, children }: { onClose: () => void; children: ReactNode }) {
  return (
    <FeatureErrorBoundary name="session timeline" fallback={<SessionTimelineErrorDialog onClose={onClose} />}>
      {children}
    </FeatureErrorBoundary>
  );
}
