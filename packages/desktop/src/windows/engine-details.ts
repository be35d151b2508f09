import type { EngineAdoptionRefusal } from "@ostrel/protocol/bridge";
import { htmlEscape } from "@ostrel/protocol/text";
import type { Sender, Shell, Window } from "@ostrel/shell/port";
import type { HostEvents } from "../ipc/host-events";
import { dataPage } from "../util/pages";
import { hostPageStyle, isIconData, windowIcon } from "./host-page";
import { askPageLook, confineHostWindow, LEGAL_NOTICE } from "./product-about";

export interface EngineFacts {
  readonly version: string | null;
  readonly owned: boolean;
  readonly adoptionRefusal: EngineAdoptionRefusal | null;
}

/** A refusal's notice and the switch button need their room: the window can't be resized. */
export function engineDetailsHeight({ owned, adoptionRefusal }: EngineFacts): number {
  return 300 + (adoptionRefusal ? 64 : 0) + (owned ? 0 : 52);
}

function refusalNotice({ url, reason, version, floor }: EngineAdoptionRefusal): string {
  const kind = reason === "outdated" ? "旧版引擎" : "版本无法识别的引擎";
  return `检测到 ${url} 上的${kind}(${version ?? "未知版本"},需要 ≥ ${floor}),已改用内置引擎`;
}

export function aboutWindowHTML(icon: string, theme: string, version: string, engine: EngineFacts): string {
  const mark = isIconData(icon)
    ? `<img src="${icon}" width="58" height="58" alt="">`
    : `<div class="mark" aria-hidden="true">OV</div>`;
  const source = engine.owned ? "内置" : "收养";
  const notice = engine.adoptionRefusal
    ? `<p class="notice">${htmlEscape(refusalNotice(engine.adoptionRefusal))}</p>`
    : "";
  const change = engine.owned
    ? ""
    : `<button type="button" onclick="orvaneAbout.useOwnedEngine()">改用内置引擎并重启</button>`;
  return `<!doctype html>
<html lang="zh-CN"><head><meta charset="utf-8"><title>关于 Orvane</title>${windowIcon(icon)}
<style>${hostPageStyle(theme === "dark" ? "dark" : "light")}
section{display:flex;flex-direction:column;height:100%;border:1px solid var(--line);border-radius:10px;background:var(--surface);overflow:hidden}
header{display:flex;flex:none;align-items:center;justify-content:space-between;height:36px;padding:0 6px 0 14px;font-size:13px;-webkit-app-region:drag}
header button{min-height:26px;padding:0 9px;border:0;background:none;font-size:16px;-webkit-app-region:no-drag}
main{display:flex;flex:1;flex-direction:column;align-items:center;justify-content:safe center;gap:8px;overflow:auto;padding:0 20px 16px;text-align:center}
main>*{flex:none}
main button{min-height:32px}
.mark{display:grid;place-items:center;width:58px;height:58px;border-radius:14px;background:var(--accent);color:var(--on-accent);font-size:20px;font-weight:600}
.pill{padding:2px 10px;border:1px solid var(--line);border-radius:99px;font-size:12px}
.notice{font-size:12px;line-height:1.5}
.legal{color:var(--muted);font-size:12px}
</style></head><body><section aria-label="关于 Orvane">
<header><span>关于 Orvane</span><button type="button" aria-label="关闭" onclick="orvaneAbout.close()">×</button></header>
<main>${mark}
<h1>Orvane</h1>
<p>版本 ${htmlEscape(version)}</p>
<p class="pill mono">Engine ${htmlEscape(engine.version ?? "unknown")} · ${source}</p>
${notice}
<p class="legal">${htmlEscape(LEGAL_NOTICE)}</p>
${change}
<button class="primary" type="button" autofocus onclick="orvaneAbout.close()">确定</button>
</main></section></body></html>`;
}

export function createEngineDetails(parts: {
  readonly shell: Pick<Shell, "windows" | "theme" | "app">;
  readonly events: HostEvents;
  readonly version: string;
  readonly icon: () => string;
  /** Path of the details window's bridge script without its ending. */
  readonly bridgeScript: string;
  readonly preferredOstrelWindow: () => Window | null;
  readonly engine: () => EngineFacts;
  /** Makes the next run start an engine of its own instead of looking for one. */
  readonly forceOwnedEngineNextRun: () => void;
  readonly isQuitting: () => boolean;
}) {
  const { shell, events } = parts;
  let aboutWindow: Window | null = null;

  async function showOstrelEngineDetails(): Promise<void> {
    if (aboutWindow?.alive) return aboutWindow.show();
    const theme = await askPageLook(
      parts.preferredOstrelWindow(),
      'document.documentElement.getAttribute("data-theme")',
      shell.theme.dark,
    );
    if (aboutWindow?.alive) return aboutWindow.show();
    if (parts.isQuitting()) return;
    const parent = parts.preferredOstrelWindow();
    const engine = parts.engine();
    const window = shell.windows.create({
      width: 380,
      height: engineDetailsHeight(engine),
      title: "关于 Orvane",
      background: "#f7f9fc",
      fixed: true,
      hidden: true,
      frame: "none",
      bridge: { script: parts.bridgeScript, data: null },
      ...(parent?.alive ? { parent } : {}),
    });
    aboutWindow = window;
    window.on("closed", () => {
      if (aboutWindow === window) aboutWindow = null;
    });
    confineHostWindow(window);
    events.emit("windowOpened", { window });
    window.page
      .load(dataPage(aboutWindowHTML(parts.icon(), theme, parts.version, engine)))
      .then(() => {
        if (window.alive) window.show();
      })
      .catch((error: unknown) => console.error("about window failed:", error));
  }

  const isDetailsWindow = ({ page }: Sender) => aboutWindow?.alive === true && page.id === aboutWindow.page.id;

  return {
    showOstrelEngineDetails,
    handlers: {
      openEngineDetails: () => showOstrelEngineDetails(),
      /** The two messages of the window's own buttons; from any other window they mean nothing. */
      closeAbout(sender: Sender): void {
        if (isDetailsWindow(sender)) aboutWindow?.close();
      },
      useOwnedEngine(sender: Sender): void {
        if (!isDetailsWindow(sender)) return;
        parts.forceOwnedEngineNextRun();
        shell.app.relaunch();
        shell.app.quit();
      },
    },
  };
}
