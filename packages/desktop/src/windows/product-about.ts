import { htmlEscape } from "@ostrel/protocol/text";
import type { Shell, Window } from "@ostrel/shell/port";
import type { HostEvents } from "../ipc/host-events";
import { dataPage } from "../util/pages";
import { hostPageStyle, isIconData, windowIcon } from "./host-page";

export const LEGAL_NOTICE = "Orvane 版权所有";

interface ProductAboutFacts {
  readonly version: string;
  readonly icon: string;
  readonly isDark: boolean;
  /** The support number; left out unless it is one. */
  readonly diagnosticID: string | null;
}

export function productAboutHTML({ version, icon, isDark, diagnosticID }: ProductAboutFacts): string {
  const mark = isIconData(icon) ? `<img src="${icon}" width="64" height="64" alt="">` : "";
  const support =
    typeof diagnosticID === "string" && /^[a-f0-9-]{36}$/.test(diagnosticID)
      ? `<p class="support">支持编号<br><span class="mono">${htmlEscape(diagnosticID)}</span></p>`
      : "";
  return `<!doctype html>
<html lang="zh-CN"><head><meta charset="utf-8"><title>关于 Orvane</title>${windowIcon(icon)}
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; style-src 'unsafe-inline'">
<style>${hostPageStyle(isDark ? "dark" : "light")}
body::before{content:"";position:fixed;inset:0 0 auto;height:36px;-webkit-app-region:drag}
main{display:flex;flex-direction:column;align-items:center;justify-content:center;gap:10px;height:100%;padding:28px 20px 16px;text-align:center}
.support{color:var(--muted);font-size:12px}
footer{color:var(--muted);font-size:12px}
</style></head><body><main>${mark}
<h1>Orvane Ostrel</h1>
<p>版本 ${htmlEscape(version)}</p>
${support}
<footer>${htmlEscape(LEGAL_NOTICE)}</footer>
</main></body></html>`;
}

/** Asks the page for its look, which the About windows share. Without an answer it is the system's. */
export async function askPageLook(window: Window | null, script: string, systemIsDark: boolean): Promise<string> {
  try {
    const look = await window?.page.run(script);
    if (typeof look === "string" && look !== "") return look;
  } catch {
    // The page can't answer: the system's look is used.
  }
  return systemIsDark ? "dark" : "light";
}

/** Small windows of the host open no others, go nowhere, and close with Escape. */
export function confineHostWindow(window: Window): void {
  window.page.guard({ navigate: () => false, open() {} });
  window.page.on("key", ({ type, key }) => {
    if (type === "keyDown" && key === "Escape") window.close();
  });
}

export function createProductAbout(parts: {
  readonly shell: Pick<Shell, "windows" | "theme">;
  readonly events: HostEvents;
  readonly platform: string;
  readonly version: string;
  readonly icon: () => string;
  readonly preferredOstrelWindow: () => Window | null;
  readonly diagnosticID: () => Promise<string | null>;
  readonly isQuitting: () => boolean;
}) {
  const { shell, events } = parts;
  let productAboutWindow: Window | null = null;

  async function showOstrelAboutPanel(): Promise<void> {
    if (productAboutWindow?.alive) return productAboutWindow.show();
    const scheme = await askPageLook(
      parts.preferredOstrelWindow(),
      "getComputedStyle(document.documentElement).colorScheme",
      shell.theme.dark,
    );
    const diagnosticID = await parts.diagnosticID().catch(() => null);
    // Two requests can arrive together.
    if (productAboutWindow?.alive) return productAboutWindow.show();
    if (parts.isQuitting()) return;
    const window = shell.windows.create({
      width: 360,
      height: 320,
      title: "关于 Orvane",
      fixed: true,
      hidden: true,
      frame: parts.platform === "darwin" ? "inset" : "system",
    });
    productAboutWindow = window;
    window.on("closed", () => {
      if (productAboutWindow === window) productAboutWindow = null;
    });
    confineHostWindow(window);
    events.emit("windowOpened", { window });
    await window.page.load(
      dataPage(
        productAboutHTML({ version: parts.version, icon: parts.icon(), isDark: scheme === "dark", diagnosticID }),
      ),
    );
    if (window.alive) window.show();
  }

  return { showOstrelAboutPanel, handlers: { openAbout: () => showOstrelAboutPanel() } };
}
