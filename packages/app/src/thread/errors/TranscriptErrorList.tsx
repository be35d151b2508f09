import type { PublicErrorMetadata } from "@ostrel/protocol/engine";
import { useContext } from "react";
import { type BackgroundState, type TurnDisposition, turnDiagnosticStateText } from "../models/errorPresentation";
import { BackgroundTurnContext } from "./backgroundTurns";
import { TranscriptErrorBanner } from "./TranscriptErrorBanner";
import "./TranscriptErrorList.css";

/** An error in its place in the conversation. */
interface TranscriptError {
  readonly id: string;
  readonly message: string;
  readonly time?: number | undefined;
  readonly turnID?: string | undefined;
  readonly messageID?: string | undefined;
  readonly publicError?: PublicErrorMetadata | undefined;
  readonly traceID?: string | undefined;
  /** How its turn goes on. */
  readonly disposition?: TurnDisposition | undefined;
}

export interface TranscriptErrorListProps {
  errors: readonly TranscriptError[];
  mode: "code" | "doc";
  /** For errors that belong to no turn. */
  backgroundState?: BackgroundState;
}

export function TranscriptErrorList({ errors, mode, backgroundState }: TranscriptErrorListProps) {
  const background = useContext(BackgroundTurnContext);
  if (errors.length === 0) return null;
  const stateOf = (turnID: string | undefined) => {
    if (turnID === undefined) return backgroundState;
    return background.turnIDs.has(turnID) ? background.state : undefined;
  };
  return (
    <div className="transcript-error-list">
      {errors.map(({ id, time, turnID, messageID, message, publicError, traceID, disposition }) => (
        <div key={id} data-error-turn-id={turnID} data-error-message-id={messageID}>
          {disposition && (
            <p data-testid="turn-diagnostic-state" data-diagnostic-state={disposition} role="status">
              {turnDiagnosticStateText(disposition)}
            </p>
          )}
          <TranscriptErrorBanner
            message={message}
            time={time}
            mode={mode}
            publicError={publicError}
            traceID={traceID}
            backgroundState={stateOf(turnID)}
          />
        </div>
      ))}
    </div>
  );
}
