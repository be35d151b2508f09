/**
 * Joins two script worlds of one page over a DOM node outside of the document: its events are synchronous, and only
 * code that holds the node can hear them. Values are copied on the way; functions and promises cross as numbers.
 */
export interface Link {
  /** Calls a member that the other side offers, or a function that it has handed over. */
  call(target: string | number, values: readonly unknown[]): unknown;
}
type Side = "own" | "main";
type Callable = (...values: never[]) => unknown;
type Crossing = { value: unknown } | { function: number } | { promise: number };
interface Failure {
  name: string;
  message: string;
}
type Outcome = { ok: Crossing } | { error: Failure };
interface Call {
  id: number;
  target: string | number;
  values: Crossing[];
}

const ERRORS: Readonly<Record<string, ErrorConstructor>> = { TypeError, RangeError, SyntaxError };

function failureOf(thrown: unknown): Failure {
  return thrown instanceof Error
    ? { name: thrown.name, message: thrown.message }
    : { name: "Error", message: String(thrown) };
}

function errorOf({ name, message }: Failure): Error {
  const error = new (ERRORS[name] ?? Error)(message);
  if (error.name !== name) error.name = name;
  return error;
}

export function createLink(node: EventTarget, side: Side, members: Readonly<Record<string, Callable>>): Link {
  const other = side === "own" ? "main" : "own";
  const functions = new Map<number, Callable>();
  const promises = new Map<number, Promise<unknown>>();
  // When a function of the other side has been garbage-collected here, the other side forgets it, too.
  const unused = new FinalizationRegistry<number>((id) => post("forget", id));
  let lastId = 0;

  const post = (kind: string, detail: unknown) => node.dispatchEvent(new CustomEvent(`${side}:${kind}`, { detail }));
  const hear = <T>(kind: string, take: (detail: T) => void) =>
    node.addEventListener(`${other}:${kind}`, (event) => {
      if (event instanceof CustomEvent) take(event.detail);
    });

  function out(value: unknown): Crossing {
    if (typeof value !== "function" && !(value instanceof Promise)) return { value };
    lastId += 1;
    if (value instanceof Promise) {
      promises.set(lastId, value);
      return { promise: lastId };
    }
    functions.set(lastId, value as Callable);
    return { function: lastId };
  }

  function into(crossing: Crossing): unknown {
    if ("value" in crossing) return crossing.value;
    if ("promise" in crossing) {
      return new Promise((resolve, reject) => {
        call("then", [crossing.promise, resolve, (failure: Failure) => reject(errorOf(failure))]);
      });
    }
    const id = crossing.function;
    const stand = (...values: unknown[]) => call(id, values);
    unused.register(stand, id);
    return stand;
  }

  function settle(id: number, resolve: (value: unknown) => void, reject: (failure: Failure) => void): void {
    promises.get(id)?.then(resolve, (thrown) => reject(failureOf(thrown)));
    promises.delete(id);
  }

  function find(target: string | number): Callable {
    const found =
      typeof target === "number" ? functions.get(target) : Object.hasOwn(members, target) ? members[target] : undefined;
    if (!found) throw new TypeError("This function is gone");
    return found;
  }

  const answers = new Map<number, Outcome>();
  hear<{ id: number; outcome: Outcome }>("answer", ({ id, outcome }) => answers.set(id, outcome));
  hear<number>("forget", (id) => functions.delete(id));
  hear<Call>("call", ({ id, target, values }) => {
    let outcome: Outcome;
    try {
      const given = values.map(into) as never[];
      const run: Callable = target === "then" ? (settle as Callable) : find(target);
      outcome = { ok: out(run(...given)) };
    } catch (thrown) {
      outcome = { error: failureOf(thrown) };
    }
    post("answer", { id, outcome });
  });

  function call(target: string | number, values: readonly unknown[]): unknown {
    lastId += 1;
    const id = lastId;
    post("call", { id, target, values: values.map(out) });
    const outcome = answers.get(id);
    answers.delete(id);
    if (!outcome) throw new Error("The page has no bridge");
    if ("error" in outcome) throw errorOf(outcome.error);
    return into(outcome.ok);
  }
  return { call };
}
