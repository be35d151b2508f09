import type { MessagePart } from "@ostrel/protocol/engine";

/** What decides about a part: its words, or the state of its call, which the store replaces when it changes. */
function contentOf(part: MessagePart): unknown {
  return part.type === "text" ? part.text : part.type === "tool" ? part.state : part;
}

/**
 * Remembers what was found in a part until it changes. Outputs are gathered anew with each file that is written: without
 * this, all that was ever said would be searched for paths and links again.
 */
export function rememberForPart<P extends MessagePart, T>(find: (part: P, directory: string) => T) {
  const found = new WeakMap<P, { readonly content: unknown; readonly directory: string; readonly value: T }>();
  return (part: P, directory: string): T => {
    const content = contentOf(part);
    const known = found.get(part);
    if (known && known.content === content && known.directory === directory) return known.value;
    const value = find(part, directory);
    found.set(part, { content, directory, value });
    return value;
  };
}
