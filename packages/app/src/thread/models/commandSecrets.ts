import { asPlainRecord, isNonBlankText } from "@ostrel/protocol/records";

/** The last words of a name; others may stand before them, joined by "-" or "_". */
const SECRET =
  "(password|passphrase|passwd|token|secret|api[-_ ]?key|authorization|cookie|credential|sshpass)(?![\\w-])";
const NAME = `(?<=(?<![\\w-])|[a-z\\d][-_])${SECRET}`;
const QUOTED = `"[^"]*"|'[^']*'`;

const ASSIGNED = new RegExp(`${NAME} *= *(?:${QUOTED}|[^\\s;&|]+)`, "gi");
const FLAG = new RegExp(`(?<=[-_])${SECRET}(?<=--[\\w-]*)(?:\\s+|=)(?:${QUOTED}|[^\\s;&|]+)`, "gi");
const PAIR = new RegExp(`${NAME}(["']? *: *)(?:${QUOTED}|[^,}\\s]+)`, "gi");
const HEADER = /\b(authorization) *: *(?:bearer +)?[^"';\n]*/gi;

/** For commands that are only mentioned. One that the user has to allow is shown as it will run. */
export function redactCommandSecrets(command: string): string {
  return command
    .replace(/\\(["'])/g, "$1")
    .replace(ASSIGNED, "$1=[REDACTED]")
    .replace(FLAG, "$1=[REDACTED]")
    .replace(PAIR, "$1$2[REDACTED]")
    .replace(HEADER, "$1: [REDACTED]");
}

/** The command of a tool call's input; empty without one. */
export function commandOfToolInput(input: unknown): string {
  const command = asPlainRecord(input)?.["command"];
  return isNonBlankText(command) ? redactCommandSecrets(command) : "";
}
