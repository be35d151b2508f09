/** A value that is worked out when it is first needed, and kept: what a module makes at its top delays every start. */
export function once<T extends object>(make: () => T): () => T {
  let made: T | undefined;
  return () => {
    made ??= make();
    return made;
  };
}
