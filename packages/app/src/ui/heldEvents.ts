/** Page events that open something in the workbench; the shell holds them back until the workbench is ready. */
export const WORKBENCH_OPEN_EVENTS = [
  "ostrel:open-files",
  "ostrel:open-diff",
  "ostrel:open-tasks",
  "ostrel:open-todos",
  "ostrel:open-terminal",
  "ostrel:open-browser",
  "ostrel:open-subagent",
] as const;

const DETAIL_MAX_DEPTH = 8;
const DETAIL_MAX_VALUES = 256;
const DETAIL_MAX_ARRAY = 100;
const DETAIL_MAX_KEYS = 64;
const DETAIL_MAX_STRING = 16_384;

class UncopiableDetail extends Error {}

/** A deep copy of an event's detail, or nothing when it holds more than plain data of a modest size. */
export function sanitizeWindowEventDetail(value: unknown): unknown {
  let visited = 0;
  const onPath = new Set<object>();

  const copyMembers = (container: object, depth: number): unknown => {
    if (Array.isArray(container)) {
      if (container.length > DETAIL_MAX_ARRAY) throw new UncopiableDetail();
      const copy: unknown[] = new Array(container.length);
      for (const key of container.keys()) {
        if (key in container) copy[key] = copyValue(container[key], depth + 1);
      }
      return copy;
    }
    if (Object.prototype.toString.call(container) !== "[object Object]") throw new UncopiableDetail();
    const entries = Object.entries(container);
    if (entries.length > DETAIL_MAX_KEYS) throw new UncopiableDetail();
    // "__proto__" as a key of its own stays a plain key.
    return Object.fromEntries(entries.map(([key, member]) => [key, copyValue(member, depth + 1)]));
  };

  const copyValue = (member: unknown, depth: number): unknown => {
    visited += 1;
    if (visited > DETAIL_MAX_VALUES || depth > DETAIL_MAX_DEPTH) throw new UncopiableDetail();
    if (member === null || member === undefined || typeof member === "boolean") return member;
    if (typeof member === "string" && member.length <= DETAIL_MAX_STRING) return member;
    if (typeof member === "number" && Number.isFinite(member)) return member;
    if (typeof member !== "object" || onPath.has(member)) throw new UncopiableDetail();
    onPath.add(member);
    const copy = copyMembers(member, depth);
    onPath.delete(member);
    return copy;
  };

  try {
    return copyValue(value, 0);
  } catch (error) {
    if (error instanceof UncopiableDetail) return undefined;
    throw error;
  }
}

/** The same event once more, for sending it again later: an event that was sent can't be sent twice. */
export function rebuildWindowEvent(event: Event): Event {
  const { bubbles, cancelable, composed } = event;
  const flags = { bubbles, cancelable, composed };
  const detail = event instanceof CustomEvent ? event.detail : undefined;
  if (detail === undefined || detail === null) return new Event(event.type, flags);
  return new CustomEvent(event.type, { ...flags, detail: sanitizeWindowEventDetail(detail) });
}
