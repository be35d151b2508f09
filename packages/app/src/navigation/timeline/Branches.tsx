import type { SessionInfo } from "@ostrel/protocol/engine";
import { GitFork } from "lucide-react";
import { useEffect, useState } from "react";
import { translate } from "../../i18n/translate";
import { useRuntime } from "../../runtime/provider/hooks";
import { capabilityErrorMessage, listChildSessions } from "../../session/actions/capabilityClient";
import { listedTitle } from "../../session/titles/autoTitle";
import { Button } from "../../ui/Button";

type Children = { readonly sessions: readonly SessionInfo[] } | { readonly error: unknown };

export interface BranchesProps {
  readonly directory: string;
  readonly sessionID: string;
  readonly parentID: string | undefined;
  readonly disabled: boolean;
  readonly onOpen: (sessionID: string) => void;
}

/** The conversation that this one came from, and those that came from it. */
export function Branches({ directory, sessionID, parentID, disabled, onOpen }: BranchesProps) {
  const { transport } = useRuntime();
  const [children, setChildren] = useState<Children>();
  useEffect(() => {
    const controller = new AbortController();
    const { signal } = controller;
    setChildren(undefined);
    listChildSessions(transport, directory, sessionID, signal).then(
      (sessions) => signal.aborted || setChildren({ sessions }),
      (error: unknown) => signal.aborted || setChildren({ error }),
    );
    return () => controller.abort();
  }, [transport, directory, sessionID]);
  const branches = [
    ...(parentID ? [{ id: parentID, name: `${translate("timeline.parent")}: ${parentID}` }] : []),
    ...(children && "sessions" in children
      ? children.sessions.map((session) => ({ id: session.id, name: listedTitle(session) }))
      : []),
  ];
  return (
    <div className="timeline-branches">
      <GitFork className="i" aria-hidden="true" />
      <span className="muted">{translate("timeline.branches")}</span>
      {branches.map(({ id, name }) => (
        <Button key={id} size="s" disabled={disabled} onClick={() => onOpen(id)}>
          <span className="cut" dir="auto">
            {name}
          </span>
        </Button>
      ))}
      {!children && <span className="muted">{translate("timeline.childrenLoading")}</span>}
      {children && "error" in children && (
        <span role="alert">{capabilityErrorMessage(children.error, translate("timeline.childrenError"))}</span>
      )}
      {children && "sessions" in children && branches.length === 0 && (
        <span className="muted">{translate("timeline.noBranches")}</span>
      )}
    </div>
  );
}
