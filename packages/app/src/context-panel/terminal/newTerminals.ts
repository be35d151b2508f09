/** Terminals that this window has made and not drawn yet: all that they print is new. */
export const newTerminals = new Set<string>();
