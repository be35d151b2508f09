import { RECOVERY_NONCE_PATTERN } from "@ostrel/protocol/bridge-input";
import { htmlEscape } from "@ostrel/protocol/text";
import { hostPageStyle, isIconData, windowIcon } from "./host-page";

const REASON_PATTERN =
  /^(?:initial-load-failed|reload-failed|unresponsive|load-failed:-?\d{1,8}|process-gone:[a-z-]{1,32})$/;

export interface RecoveryPageFacts {
  readonly nonce: string;
  readonly reason: string;
  readonly version: string;
  readonly icon: string;
  readonly dark: boolean;
}

/** A page that needs nothing of the application's files: those may be what is broken. */
export function rendererRecoveryHTML({ nonce, reason, version, icon, dark }: RecoveryPageFacts): string {
  if (!RECOVERY_NONCE_PATTERN.test(nonce)) throw new TypeError("Invalid renderer recovery nonce");
  const code = REASON_PATTERN.test(reason) ? reason : "unknown";
  const mark = isIconData(icon) ? `<img src="${icon}" width="36" height="36" alt="">` : "";
  return `<!doctype html>
<html lang="zh-CN"><head><meta charset="utf-8"><title>Orvane</title>${windowIcon(icon)}
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'; script-src 'unsafe-inline'; base-uri 'none'; form-action 'none'">
<meta name="viewport" content="width=device-width">
<style>${hostPageStyle(dark ? "dark" : "light")}
.drag{position:fixed;inset:0 0 auto;height:36px;-webkit-app-region:drag}
main{display:flex;flex-direction:column;align-items:center;justify-content:center;gap:16px;min-height:100%;max-width:380px;margin:0 auto;padding:56px 0 32px;text-align:center}
.brand{display:flex;align-items:center;gap:10px;margin-bottom:8px;font-weight:600}
details{width:100%;margin-top:8px;font-size:13px}
summary{color:var(--muted)}
dl{display:grid;grid-template-columns:auto 1fr;gap:4px 16px;margin:12px 0 0;padding:12px 16px;border:1px solid var(--line);border-radius:10px;background:var(--surface);text-align:left}
dt{color:var(--muted)}dd{margin:0;overflow-wrap:anywhere}
@media (max-width:420px){main{padding-inline:20px}dl{grid-template-columns:1fr}}
</style></head><body><div class="drag"></div>
<main data-testid="renderer-recovery-page">
<div class="brand">${mark}<span>Orvane Ostrel</span></div>
<h1>界面暂时无法显示</h1>
<p class="muted">可以重新加载后再试。<br>此操作不会清除已保存的对话。</p>
<button class="primary" type="button" autofocus data-testid="renderer-recovery-reload">重新加载 Ostrel</button>
<details><summary>诊断信息</summary>
<dl><dt>错误代码</dt><dd class="mono">${htmlEscape(code)}</dd><dt>Ostrel 版本</dt><dd>${htmlEscape(version)}</dd></dl></details>
</main>
<script>
document.querySelector("button").addEventListener("click", (event) => {
  const button = event.currentTarget;
  button.disabled = true;
  ostrelRecovery.reload("${nonce}").catch(() => { button.disabled = false; });
});
</script></body></html>`;
}
