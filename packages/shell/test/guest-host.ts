import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { openShell } from "../src/open";

// A host with a window that shows one guest.
const shell = await openShell();
const folder = dirname(process.argv[1] ?? "");
shell.app.setDataFolder(process.env["CASE_DATA"] ?? join(folder, "data"));
process.on("SIGTERM", shell.app.quit);
await shell.app.ready();

const bridge = { script: join(folder, "bridge"), data: null };
const window = shell.windows.create({ width: 700, height: 500, title: "Guest", guests: () => true, bridge });
window.on("guest", (guest) => {
  guest.guard({ navigate: () => true, open: (url) => void guest.load(url) });
  for (const event of ["gone", "destroyed"] as const) guest.on(event, () => console.log("guest", event));
});
const page = pathToFileURL(join(folder, "pages/browser.html"));
page.searchParams.set("open", process.env["CASE_OPEN"] ?? "");
await window.page.load(page.href).catch(() => {}); // without a browser the application ends by itself
