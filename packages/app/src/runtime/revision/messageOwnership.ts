/** Which session of a workspace holds a message. */
export interface MessageOwnershipIndex {
  lookup(directory: string, messageID: string): string | undefined;
  recordMessage(directory: string, sessionID: string, messageID: string): void;
  replaceSession(directory: string, sessionID: string, messages: readonly { readonly id: string }[]): void;
  replaceDirectory(
    directory: string,
    messages: Readonly<Record<string, readonly { readonly id: string }[] | undefined>>,
  ): void;
  /** Drops messages that are no longer held; true when there were any. */
  reconcileBoundedSession(directory: string, sessionID: string, messages: readonly { readonly id: string }[]): boolean;
  removeMessage(directory: string, sessionID: string, messageID: string): void;
  removeSession(directory: string, sessionID: string): void;
  clear(): void;
}

interface DirectoryIndex {
  readonly owners: Map<string, string>;
  readonly members: Map<string, Set<string>>;
}

/** Finds the session of a message, for events that name only the message. A message belongs to one session at most. */
export function createMessageOwnershipIndex(): MessageOwnershipIndex {
  const directories = new Map<string, DirectoryIndex>();

  function leave(index: DirectoryIndex, sessionID: string, messageID: string): void {
    const members = index.members.get(sessionID);
    members?.delete(messageID);
    if (members?.size === 0) index.members.delete(sessionID);
  }

  function prune(directory: string): void {
    const index = directories.get(directory);
    if (index && index.owners.size === 0 && index.members.size === 0) directories.delete(directory);
  }

  function recordMessage(directory: string, sessionID: string, messageID: string): void {
    const index = directories.get(directory) ?? { owners: new Map(), members: new Map() };
    directories.set(directory, index);
    const owner = index.owners.get(messageID);
    if (owner === sessionID) return;
    if (owner !== undefined) leave(index, owner, messageID);
    index.owners.set(messageID, sessionID);
    const members = index.members.get(sessionID) ?? new Set();
    index.members.set(sessionID, members.add(messageID));
  }

  function removeSession(directory: string, sessionID: string): void {
    const index = directories.get(directory);
    if (!index) return;
    for (const messageID of index.members.get(sessionID) ?? []) index.owners.delete(messageID);
    index.members.delete(sessionID);
    prune(directory);
  }

  function replaceSession(directory: string, sessionID: string, messages: readonly { readonly id: string }[]): void {
    removeSession(directory, sessionID);
    for (const { id } of messages) recordMessage(directory, sessionID, id);
  }

  return {
    lookup: (directory, messageID) => directories.get(directory)?.owners.get(messageID),
    recordMessage,
    replaceSession,
    replaceDirectory(directory, messages) {
      directories.delete(directory);
      for (const [sessionID, list = []] of Object.entries(messages)) replaceSession(directory, sessionID, list);
    },
    reconcileBoundedSession(directory, sessionID, messages) {
      const index = directories.get(directory);
      const members = index?.members.get(sessionID);
      // Nothing to drop in the usual case: only a list that was cut holds fewer.
      if (!index || !members || members.size <= messages.length) return false;
      const kept = new Set(messages.map(({ id }) => id));
      const dropped = [...members].filter((id) => !kept.has(id));
      for (const id of dropped) {
        index.owners.delete(id);
        leave(index, sessionID, id);
      }
      prune(directory);
      return dropped.length > 0;
    },
    removeMessage(directory, sessionID, messageID) {
      const index = directories.get(directory);
      if (index?.owners.get(messageID) !== sessionID) return;
      index.owners.delete(messageID);
      leave(index, sessionID, messageID);
      prune(directory);
    },
    removeSession,
    clear: () => directories.clear(),
  };
}
