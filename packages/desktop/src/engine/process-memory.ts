import { runTool } from "../util/process";

const PROBE_TIMEOUT_MS = 2_500;

/** Bytes from what `ps -o rss= -p PID` prints; undefined for anything but one number. */
export function parsePsRssBytes(output: unknown): number | undefined {
  const digits = typeof output === "string" ? /^(\d+)(?:\.\d+)?$/.exec(output.trim())?.[1] : undefined;
  return kilobytes(digits);
}

/** Bytes from the last column of `tasklist … /FO CSV /NH`, whatever the language puts between the thousands. */
export function parseTasklistRssBytes(output: unknown): number | undefined {
  if (typeof output !== "string") return undefined;
  const row = output
    .split(/\r?\n/)
    .map((line) => line.trim())
    .find((line) => line.length >= 2 && line.startsWith('"') && line.endsWith('"'));
  return kilobytes(row?.slice(1, -1).split('","').at(-1)?.replace(/\D/g, ""));
}

function kilobytes(digits: string | undefined): number | undefined {
  const value = digits ? Number(digits) : Number.NaN;
  return Number.isSafeInteger(value) ? value * 1024 : undefined;
}

/** The memory that a process has in use now. Never fails; a probe that hangs is killed. */
export async function sampleProcessRssBytes(
  pid: number,
  platform: NodeJS.Platform = process.platform,
): Promise<number | undefined> {
  const options = { timeoutMs: PROBE_TIMEOUT_MS, killGraceMs: 0 };
  if (platform === "win32") {
    const result = await runTool("tasklist", ["/FI", `PID eq ${pid}`, "/FO", "CSV", "/NH"], options);
    return result.status === null ? undefined : parseTasklistRssBytes(result.stdout);
  }
  const result = await runTool("ps", ["-o", "rss=", "-p", String(pid)], options);
  return result.status === null ? undefined : parsePsRssBytes(result.stdout);
}

/** The largest page process of the application, from the shell's list. */
export function maxRendererWorkingSetBytes(
  processes: readonly { readonly type: string; readonly workingSetKiB: number }[],
): number | undefined {
  const sizes = processes
    .filter(({ type, workingSetKiB }) => type === "Renderer" && Number.isFinite(workingSetKiB) && workingSetKiB >= 0)
    .map(({ workingSetKiB }) => workingSetKiB * 1024);
  return sizes.length === 0 ? undefined : Math.max(...sizes);
}
