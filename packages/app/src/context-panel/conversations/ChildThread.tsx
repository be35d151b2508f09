import { useCallback } from "react";
import { ThreadView, type ThreadViewProps } from "../../transcript/view/ThreadView";

/**
 * Opens a file that a child conversation names: gets that conversation's folder, then the request of its `ThreadView`.
 */
export type ChildWorkspacePreview = (
  directory: string,
  ...request: Parameters<NonNullable<ThreadViewProps["onWorkspacePreview"]>>
) => void;

export interface ChildThreadProps extends Omit<ThreadViewProps, "onWorkspacePreview"> {
  readonly directory: string;
  readonly onWorkspacePreview?: ChildWorkspacePreview | undefined;
}

/** The conversation of an agent that works for another one, to be read in the panel. */
export function ChildThread({ directory, onWorkspacePreview, ...props }: ChildThreadProps) {
  const preview = useCallback<NonNullable<ThreadViewProps["onWorkspacePreview"]>>(
    (...request) => onWorkspacePreview?.(directory, ...request),
    [directory, onWorkspacePreview],
  );
  return (
    <ThreadView
      {...props}
      variant="compact-readonly"
      workspaceDirectory={directory}
      onWorkspacePreview={onWorkspacePreview && preview}
    />
  );
}
