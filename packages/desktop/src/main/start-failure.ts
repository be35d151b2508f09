import type { Shell } from "@ostrel/shell/port";

/** Ends a start that failed: tells the user what happened, stops what runs, and leaves with status 1. */
export async function failStart(
  shell: Pick<Shell, "app" | "clipboard">,
  error: unknown,
  parts: {
    /** Records the failure and gives its number, or null when it wasn't recorded. */
    readonly report: () => Promise<string | null>;
    readonly cleanUp: () => Promise<void>;
  },
): Promise<void> {
  const failureId = await parts.report().catch(() => null); // a failed report mustn't hide the error itself
  console.error("boot failed:", error);
  const detail = `Orvane 启动失败\n\n${error instanceof Error ? error.stack || error.message : String(error)}`;
  const copied = await copyText(shell, detail);
  const lines = [detail];
  if (failureId) lines.push(`故障编号：${failureId}`);
  if (copied) lines.push("错误详情已复制到剪贴板，可直接粘贴给支持人员。");
  shell.app.errorBox("Orvane 启动失败", lines.join("\n\n"));
  try {
    await parts.cleanUp();
  } catch (cleanup) {
    console.error("owned engine cleanup failed:", cleanup);
  }
  shell.app.exit(1);
}

async function copyText(shell: Pick<Shell, "clipboard">, text: string): Promise<boolean> {
  try {
    await shell.clipboard.write(text);
    return true;
  } catch {
    return false; // too early: some machines have no clipboard before the first window
  }
}
