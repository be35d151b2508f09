/** Checks of values from outside, put together from smaller ones. */
import { hasExactKeys, isPlainRecord, type PlainRecord } from "./records";

export type Check = (value: unknown) => boolean;
type Fields = Readonly<Record<string, Check>>;

export const isText: Check = (value) => typeof value === "string";
export const isFilledText: Check = (value) => typeof value === "string" && value !== "";
export const isFlag: Check = (value) => typeof value === "boolean";
export const isAmount: Check = (value) => typeof value === "number" && Number.isFinite(value) && value >= 0;

export function textOf(min: number, max: number): Check {
  return (value) => typeof value === "string" && value.length >= min && value.length <= max;
}

export function countOf(min: number, max = Number.MAX_SAFE_INTEGER) {
  return (value: unknown): value is number =>
    typeof value === "number" && Number.isSafeInteger(value) && value >= min && value <= max;
}

export function oneOf(allowed: readonly string[]): Check {
  return (value) => typeof value === "string" && allowed.includes(value);
}

export function listOf(check: Check, max = Number.POSITIVE_INFINITY): Check {
  return (value) => Array.isArray(value) && value.length <= max && value.every(check);
}

/** Checks named fields and leaves others alone. An optional field may be missing, but not null. */
export function hasFields(value: unknown, required: Fields, optional: Fields = {}): value is PlainRecord {
  return (
    isPlainRecord(value) &&
    Object.entries(required).every(([key, check]) => check(value[key])) &&
    Object.entries(optional).every(([key, check]) => value[key] === undefined || check(value[key]))
  );
}

/** Like `hasFields`, but there may be no others. */
export function hasOnlyFields(value: unknown, required: Fields, optional: Fields = {}): boolean {
  return (
    isPlainRecord(value) &&
    hasExactKeys(value, Object.keys(required), Object.keys(optional)) &&
    hasFields(value, required, optional)
  );
}
