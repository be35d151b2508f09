import { createHash } from "node:crypto";
import { mkdir, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { System } from "@ostrel/shell/port";
import { readBundleProperty } from "./file-applications";
import { joinOn, type MachineProbes } from "./probes";

const MENU_ICON_SIZE = 16;
const ICON_FOLDER = "orvane-ostrel-application-icons";

export interface ApplicationIcons {
  /** An application's icon for menus, or "". */
  applicationIcon(application: string): Promise<string>;
  fileIcon(file: string): Promise<string>;
}

export function createApplicationIcons(parts: {
  readonly system: Pick<System, "icon" | "image">;
  readonly probes: MachineProbes;
  readonly tempRoot?: string;
}): ApplicationIcons {
  const { system, probes } = parts;
  const cacheFolder = path.join(parts.tempRoot ?? tmpdir(), ICON_FOLDER);
  /** Never emptied, since a machine has only so many applications. A missing icon is remembered, too. */
  const applicationIconCache = new Map<string, Promise<string>>();

  const fileIcon = (file: string) => system.icon(file).catch(() => "");

  /** Bundles hold their icon in the system's own format, which nothing else reads. */
  async function macBundleIcon(bundle: string): Promise<string> {
    const name = await readBundleProperty(probes, bundle, "CFBundleIconFile");
    if (name === "") return "";
    const source = joinOn("darwin", bundle, "Contents", "Resources", path.extname(name) ? name : `${name}.icns`);
    const facts = await stat(source).catch(() => null);
    if (!facts) return "";
    const key = createHash("sha256").update(`${source}:${facts.mtimeMs}:${facts.size}`).digest("hex").slice(0, 20);
    const converted = path.join(cacheFolder, `${key}.png`);
    if (!(await probes.exists(converted))) {
      await mkdir(cacheFolder, { recursive: true });
      const args = ["-s", "format", "png", source, "--out", converted];
      const { status } = await probes.run("/usr/bin/sips", args, { captureOutput: false });
      if (status !== 0 || !(await probes.exists(converted))) return "";
    }
    return system.image(converted, MENU_ICON_SIZE);
  }

  async function findIcon(application: string): Promise<string> {
    const isBundle = probes.platform === "darwin" && application.endsWith(".app");
    return (isBundle ? await macBundleIcon(application).catch(() => "") : "") || fileIcon(application);
  }

  return {
    fileIcon,
    applicationIcon(application) {
      const known = applicationIconCache.get(application);
      if (known) return known;
      const icon = findIcon(application);
      applicationIconCache.set(application, icon);
      return icon;
    },
  };
}
