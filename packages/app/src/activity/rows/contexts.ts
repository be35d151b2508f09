import { createContext } from "react";

/** Reach every row of a turn without being handed down. */

/** Called with the toggle before a row opens or closes, so that the conversation can hold it still. */
export const DisclosureBeforeToggleContext = createContext<((toggle: HTMLElement) => void) | undefined>(undefined);

/** `sessionToolCallKey` of the calls that wait for a permission. */
export const WaitingToolReferencesContext = createContext<ReadonlySet<string> | undefined>(undefined);

/** Inside a turn's steps nothing opens by itself. */
export const ManualDisclosureContext = createContext(false);

/** The conversation on show is that of a workflow's step. */
export const WorkflowChildViewContext = createContext(false);
