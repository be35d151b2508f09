import { useCallback } from "react";
import { ThreadView, type ThreadViewProps } from "../../transcript/view/ThreadView";

/** Receives the folder in which the name was used, then what the conversation says of it. */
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
