import type { ToolPart } from "@ostrel/protocol/engine";
import type { ThreadPartItem } from "../../thread/models/displayItems";
import { viewToolParts } from "../model/items";

export type SourceByPart = ReadonlyMap<string, string> | undefined;

export function sourceMessageOf(part: ToolPart, sources: SourceByPart): string {
  return sources?.get(part.id) ?? part.messageID;
}

interface ToolRowProps {
  readonly view: ThreadPartItem;
  readonly sourceMessageIDByPartID?: SourceByPart;
}

/**
 * While one call writes its output, the whole turn is laid out again. The store replaces a tool part when it changes, so
 * rows whose parts are the same objects can stay as they are.
 */
export function hasSameTools<Props extends ToolRowProps>(previous: Props, next: Props): boolean {
  const { view: oldView, sourceMessageIDByPartID: oldSources, ...oldRest } = previous;
  const { view, sourceMessageIDByPartID: sources, ...rest } = next;
  const oldParts = viewToolParts(oldView);
  const parts = viewToolParts(view);
  if (parts.length === 0 || parts.length !== oldParts.length || view.id !== oldView.id) return false;
  const keepsParts = parts.every(
    (part, index) => part === oldParts[index] && sourceMessageOf(part, sources) === sourceMessageOf(part, oldSources),
  );
  const oldValues = new Map<string, unknown>(Object.entries(oldRest));
  const values = Object.entries(rest);
  return keepsParts && values.length === oldValues.size && values.every(([key, value]) => oldValues.get(key) === value);
}
