import { createContext } from "react";
import type { BackgroundState } from "../models/errorPresentation";

export interface BackgroundTurns {
  /** The turns whose background work is followed. */
  readonly turnIDs: ReadonlySet<string>;
  readonly state?: BackgroundState;
}

/** When the conversation was opened: errors from before aren't announced. */
export const ShownSinceContext = createContext(0);

/** The conversation view says here what its background tasks do, so that errors can tell it. */
export const BackgroundTurnContext = createContext<BackgroundTurns>({ turnIDs: new Set() });
