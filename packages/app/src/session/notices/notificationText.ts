const DEFAULT_LIMIT = 180;
const REDACTED = "[redacted]";

const REDACTIONS: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/\b(?:proxy-)?authorization\s*:[^\r\n]*/gi, REDACTED],
  [/\b(?:bearer|basic)\s+[A-Za-z0-9._~+/=-]+/gi, REDACTED],
  [/\bsk-[A-Za-z0-9_-]{4,}\b/gi, REDACTED],
  [
    /\b(api[_-]?key|access[_-]?token|refresh[_-]?token|password|passwd|secret|token|cookie)(\s*)[:=]\s*(?:"[^"]*"|'[^']*'|[^\s,;]+)/gi,
    `$1$2=${REDACTED}`,
  ],
  [/(https?:\/\/)[^\s/:@]*:[^\s/@]*@/gi, `$1${REDACTED}@`],
  [/([?&](?:access_token|refresh_token|token|api_key|apikey|password)=)[^&#\s]+/gi, `$1${REDACTED}`],
  [/\b[A-Za-z0-9+/=_-]{40,}\b/g, REDACTED],
];

/** One line for a notice, without secrets and of limited length. */
export function sanitizeNotificationText(value: unknown, limit: number = DEFAULT_LIMIT): string {
  const max = Number.isFinite(limit) ? Math.max(0, Math.floor(limit)) : DEFAULT_LIMIT;
  const redacted = REDACTIONS.reduce(
    (text, [pattern, replacement]) => text.replace(pattern, replacement),
    String(value ?? ""),
  );
  const line = redacted
    .replace(/[\u0000-\u001f\u007f]+/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  if (line.length <= max || max === 0) return line.slice(0, max);
  return `${line.slice(0, max - 1).trimEnd()}…`;
}
