/** What a pane of the panel belongs to. */
export interface PaneProps {
  readonly directory: string;
  readonly sessionID?: string | undefined;
}
