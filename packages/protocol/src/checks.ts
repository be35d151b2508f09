/** Checks of values from outside, put together from smaller ones. */
import { hasExactKeys, isPlainRecord, type PlainRecord } from "./records";

export type Check<T = unknown> = (value: unknown) => value is T;
/** The type of what passes a check. An interface that extends it gives it a name, which editors and errors then show. */
export type Checked<C> = C extends Check<infer T> ? T : unknown;
type Fields = Readonly<Record<string, (value: unknown) => boolean>>;
type RecordOf<R, O> = Plain<{ readonly [K in keyof R]: Checked<R[K]> } & { readonly [K in keyof O]?: Checked<O[K]> }>;
/** The same type, which editors then show by its fields. */
type Plain<T> = { [K in keyof T]: T[K] } & {};

export const isText = (value: unknown): value is string => typeof value === "string";
export const isFilledText = (value: unknown): value is string => typeof value === "string" && value !== "";
export const isFlag = (value: unknown): value is boolean => typeof value === "boolean";
export const isAmount = (value: unknown): value is number =>
  typeof value === "number" && Number.isFinite(value) && value >= 0;

export function textOf(min: number, max: number): Check<string> {
  return (value): value is string => typeof value === "string" && value.length >= min && value.length <= max;
}

export function countOf(min: number, max = Number.MAX_SAFE_INTEGER): Check<number> {
  return (value): value is number =>
    typeof value === "number" && Number.isSafeInteger(value) && value >= min && value <= max;
}

export function oneOf<const T extends string | number>(allowed: readonly T[]): Check<T> {
  const known: readonly unknown[] = allowed;
  return (value): value is T => known.includes(value);
}

export function anyOf<C extends readonly Check[]>(...checks: C): Check<Checked<C[number]>> {
  return (value): value is Checked<C[number]> => checks.some((check) => check(value));
}

export function listOf<T>(check: Check<T>, max = Number.POSITIVE_INFINITY): Check<readonly T[]> {
  return (value): value is readonly T[] => Array.isArray(value) && value.length <= max && value.every(check);
}

/** For records whose keys are names or ids. */
export function mapOf<T>(
  isKey: Check,
  check: Check<T>,
  max = Number.POSITIVE_INFINITY,
): Check<Readonly<Record<string, T>>> {
  return (value): value is Readonly<Record<string, T>> =>
    isPlainRecord(value) &&
    Object.keys(value).length <= max &&
    Object.entries(value).every(([key, each]) => isKey(key) && check(each));
}

/** Checks named fields and leaves others alone. An optional field may be missing, but not null. */
export function recordOf<R extends Fields, O extends Fields = Record<never, Check>>(
  required: R,
  optional?: O,
): Check<RecordOf<R, O>> {
  const fields = Object.entries(required);
  const options = Object.entries(optional ?? {});
  return (value): value is RecordOf<R, O> =>
    isPlainRecord(value) &&
    fields.every(([key, check]) => check(value[key])) &&
    options.every(([key, check]) => value[key] === undefined || check(value[key]));
}

/** Like `recordOf`, but there may be no others. */
export function exactRecordOf<R extends Fields, O extends Fields = Record<never, Check>>(
  required: R,
  optional?: O,
): Check<RecordOf<R, O>> {
  const isRecord = recordOf(required, optional);
  const keys = [Object.keys(required), Object.keys(optional ?? {})] as const;
  return (value): value is RecordOf<R, O> => isPlainRecord(value) && hasExactKeys(value, ...keys) && isRecord(value);
}

/** `recordOf` for a single use. */
export function hasFields(value: unknown, required: Fields, optional?: Fields): value is PlainRecord {
  return recordOf(required, optional)(value);
}
