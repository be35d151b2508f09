/** The look that the host's own small pages share with the application: its colours, without its style sheets. */
export type HostPageScheme = "light" | "dark";

export function hostPageStyle(scheme: HostPageScheme): string {
  const colours =
    scheme === "dark"
      ? "--bg:#111214;--surface:#1a1b1e;--text:#e8eaed;--muted:#9fa6b0;--line:#2d3035;--accent:#8cb5ff;--on-accent:#0c1a36;"
      : "--bg:#f8f8f8;--surface:#ffffff;--text:#1a1c1f;--muted:#59616b;--line:#dfe1e5;--accent:#0a48d7;--on-accent:#ffffff;";
  return `
:root{color-scheme:${scheme};${colours}}
*{box-sizing:border-box}
html,body{height:100%;margin:0}
body{background:var(--bg);color:var(--text);cursor:default;user-select:none;
font:14px/1.6 "PingFang SC","Microsoft YaHei UI","Microsoft YaHei","Noto Sans CJK SC","Source Han Sans SC",system-ui,sans-serif}
h1{margin:0;font-size:20px;line-height:1.4;font-weight:600}
p{margin:0}
button{min-height:34px;padding:0 18px;border:1px solid var(--line);border-radius:6px;background:var(--surface);color:var(--text);font:inherit;cursor:default}
button.primary{border-color:var(--accent);background:var(--accent);color:var(--on-accent)}
button:disabled{opacity:.6}
button:focus-visible,summary:focus-visible{outline:2px solid var(--accent);outline-offset:2px}
.mono{font-family:ui-monospace,"Cascadia Mono","Noto Sans Mono",monospace;user-select:text}
.muted{color:var(--muted)}
@media (forced-colors:active){button{border-color:ButtonText}}
`;
}

/** The link to a page's icon: without one the window shows the icon of Electron or of the browser. */
export const windowIcon = (icon: string) => (isIconData(icon) ? `<link rel="icon" href="${icon}">` : "");

/** Icons reach these pages as picture data only: anything else could carry markup. */
export function isIconData(value: unknown): value is string {
  return typeof value === "string" && /^data:image\/(?:png|jpeg);base64,[a-zA-Z0-9+/=]+$/.test(value);
}
