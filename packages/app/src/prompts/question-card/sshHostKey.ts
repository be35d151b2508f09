/** A remote host shows its key: the question's text tells which, and whether it has changed. */
export interface SshHostKeySummary {
  readonly warning: boolean;
  readonly host?: string | undefined;
  readonly fingerprint?: string | undefined;
}

export const SSH_HOST_KEY_HEADER = "SSH Host Key";

export function parseSshHostKeyQuestion(text: string): SshHostKeySummary {
  return {
    warning: /\bWARNING:/i.test(text),
    host: /\bfor\s+([^\s()]+?)(?=:\s+SHA256:|\s+has changed)/i.exec(text)?.[1],
    fingerprint: /\bSHA256:[A-Za-z0-9+/=_-]+/.exec(text)?.[0],
  };
}
