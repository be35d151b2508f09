import { type DragEvent, useEffect, useRef, useState } from "react";
import type { ComposerCore } from "../composerCore";
import { addDroppedItems, addWorkspaceFile, readDroppedItems } from "./intake";
import { hasWorkspaceFileDrag, readWorkspaceFileDragData } from "./workspaceFiles";

function isAccepted(data: DataTransfer): boolean {
  return (
    hasWorkspaceFileDrag(data) || data.types.includes("Files") || [...data.items].some(({ kind }) => kind === "file")
  );
}

export interface DropTarget {
  /** Files hang over the composer. */
  readonly isOver: boolean;
  readonly handlers: {
    readonly onDragEnterCapture: (event: DragEvent) => void;
    readonly onDragOverCapture: (event: DragEvent) => void;
    readonly onDragLeaveCapture: (event: DragEvent) => void;
    readonly onDropCapture: (event: DragEvent) => void;
  };
}

/** Takes files, folders and the workspace's own files before the text field can. */
export function useDropTarget(core: ComposerCore, isEnabled: boolean): DropTarget {
  const [isOver, setOver] = useState(false);
  /** Elements that the pointer has entered and not left: it enters a child before it leaves the parent. */
  const depth = useRef(0);
  const reset = () => {
    depth.current = 0;
    setOver(false);
  };

  useEffect(() => {
    const end = () => {
      depth.current = 0;
      setOver(false);
    };
    const events = ["dragend", "drop", "blur"] as const;
    for (const name of events) window.addEventListener(name, end);
    return () => {
      for (const name of events) window.removeEventListener(name, end);
    };
  }, []);

  const take = (event: DragEvent) => {
    event.preventDefault();
    event.stopPropagation();
  };
  const isWanted = (event: DragEvent) => isEnabled && isAccepted(event.dataTransfer);

  return {
    isOver,
    handlers: {
      onDragEnterCapture(event) {
        if (!isWanted(event)) return;
        take(event);
        depth.current += 1;
        setOver(true);
      },
      onDragOverCapture(event) {
        if (!isWanted(event)) return;
        take(event);
        event.dataTransfer.dropEffect = "copy";
      },
      onDragLeaveCapture(event) {
        if (depth.current === 0) return;
        take(event);
        depth.current -= 1;
        if (depth.current === 0) setOver(false);
      },
      onDropCapture(event) {
        reset();
        if (!isWanted(event)) return;
        take(event);
        const file = readWorkspaceFileDragData(event.dataTransfer);
        if (file) addWorkspaceFile(core, file);
        else addDroppedItems(core, readDroppedItems(event.dataTransfer));
      },
    },
  };
}
