import { useState } from "react";
import { useLocale } from "../../i18n/useLocale";
import { useRuntime } from "../../runtime/provider/hooks";
import type { OpenChangesRequest } from "../../state/paneRequests";
import { ReviewActiveContext } from "../diff/reviewContext";
import type { ReviewRequest } from "../panel/requests";
import { LastTurnChangesView } from "./LastTurnChanges";
import { ToolCallChangesView } from "./ToolCallChanges";
import { latestTurnID, type ToolCallRequest } from "./turnDiffs";
import { UncommittedChangesView } from "./UncommittedChanges";
import "./ChangesReview.css";

export interface ChangesReviewPaneProps {
  readonly directory: string;
  readonly active?: boolean;
  readonly sessionID: string | undefined;
  readonly onWorkspacePreview: (path: string) => void;
  readonly request?: ReviewRequest | undefined;
  readonly fileBrowserVisible?: boolean | undefined;
}

interface Revision {
  readonly revision: number;
  readonly path?: string;
}

interface ReviewState {
  readonly sessionID: string | undefined;
  readonly requestID: number | undefined;
  readonly scope: "uncommitted" | "lastTurn" | "toolCall";
  readonly uncommitted: Revision;
  readonly lastTurn: Revision & { readonly turnID?: string; readonly isFollowed?: boolean };
  readonly toolCall: { readonly revision: number; readonly request?: ToolCallRequest };
}

const INITIAL_REVIEW: ReviewState = {
  sessionID: undefined,
  requestID: undefined,
  scope: "uncommitted",
  uncommitted: { revision: 0 },
  lastTurn: { revision: 0 },
  toolCall: { revision: 0 },
};

/** Each request counts, also one for what is shown already: it leads back to the file. */
function applyReviewRequest(state: ReviewState, request: OpenChangesRequest, latestTurn?: string): ReviewState {
  if (request.scope === "toolCall") {
    return { ...state, scope: "toolCall", toolCall: { revision: state.toolCall.revision + 1, request } };
  }
  const { turnID, path } = request;
  const target = path === undefined ? {} : { path };
  if ((request.scope ?? (turnID ? "lastTurn" : "uncommitted")) === "uncommitted") {
    return { ...state, scope: "uncommitted", uncommitted: { revision: state.uncommitted.revision + 1, ...target } };
  }
  const turn = turnID === undefined ? {} : { turnID, isFollowed: turnID === latestTurn };
  return { ...state, scope: "lastTurn", lastTurn: { revision: state.lastTurn.revision + 1, ...turn, ...target } };
}

function followSession(state: ReviewState, sessionID: string | undefined): ReviewState {
  // The new conversation has become this session: the review stays as it is, since the user may be reading.
  if (state.sessionID === undefined) return { ...state, sessionID };
  const { uncommitted, lastTurn } = state;
  return {
    ...state,
    sessionID,
    uncommitted: { revision: uncommitted.revision + 1 },
    lastTurn: { revision: lastTurn.revision + 1 },
  };
}

/** What has changed, file by file: since the last commit, in a turn, or by a single call. */
export function ChangesReviewPane(props: ChangesReviewPaneProps) {
  const { directory, active = true, sessionID, onWorkspacePreview, request, fileBrowserVisible = true } = props;
  const { store } = useRuntime();
  useLocale();
  const [held, setHeld] = useState<ReviewState>({ ...INITIAL_REVIEW, sessionID });
  let state = held;
  if (state.sessionID !== sessionID) state = followSession(state, sessionID);
  if (request && state.requestID !== request.id) {
    const { id, ...wanted } = request;
    const latestTurn = latestTurnID(store.get().instances[directory], sessionID);
    state = { ...applyReviewRequest(state, wanted, latestTurn), requestID: id };
  }
  if (state !== held) setHeld(state);

  const showUncommitted = () => setHeld((last) => applyReviewRequest(last, { scope: "uncommitted" }));
  const showLatestTurn = () => setHeld((last) => applyReviewRequest(last, { scope: "lastTurn" }));
  const shared = { directory, sessionID, onWorkspacePreview, fileBrowserVisible, showUncommitted, showLatestTurn };
  const { scope, uncommitted, lastTurn, toolCall } = state;
  return (
    <ReviewActiveContext value={active}>
      <div className="changes-review" data-testid="changes-review" data-scope={scope}>
        {scope === "uncommitted" ? (
          <UncommittedChangesView {...shared} requestedPath={uncommitted.path} requestRevision={uncommitted.revision} />
        ) : scope === "toolCall" && toolCall.request ? (
          <ToolCallChangesView
            directory={directory}
            sessionID={sessionID}
            toolRequest={toolCall.request}
            requestRevision={toolCall.revision}
            fileBrowserVisible={fileBrowserVisible}
          />
        ) : (
          <LastTurnChangesView
            {...shared}
            turnID={lastTurn.turnID}
            isFollowed={lastTurn.isFollowed}
            requestedPath={lastTurn.path}
            requestRevision={lastTurn.revision}
          />
        )}
      </div>
    </ReviewActiveContext>
  );
}
