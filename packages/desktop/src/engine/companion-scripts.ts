import { existsSync, realpathSync } from "node:fs";
import path from "node:path";
import { isPathInside } from "../util/paths";
import type { EngineLaunch } from "./engine-launch";

const VISUAL_COMPANION_RELATIVE_PATH = path.join(
  "skill",
  "builtin",
  "superpowers",
  "brainstorming",
  "scripts",
  "start-server.sh",
);

/**
 * Paths of the script that starts the engine's companion for brainstorming: pages recognise the agent's call by them.
 */
export function resolveVisualCompanionScripts(launch: EngineLaunch): string[] {
  const found = new Set<string>();
  for (const root of companionRoots(launch)) {
    const candidate = path.join(root, VISUAL_COMPANION_RELATIVE_PATH);
    try {
      if (!existsSync(candidate)) continue;
      const real = realpathSync(candidate);
      if (!isPathInside(realpathSync(root), real)) continue; // a link that leads out of the engine
      found.add(candidate).add(real);
    } catch {
      // this root has none
    }
  }
  return [...found];
}

function companionRoots({ kind, cmd, cwd }: EngineLaunch): string[] {
  const folder = path.dirname(cmd);
  switch (kind) {
    case "source":
      return [path.join(cwd, "src")];
    case "bundled":
      return [folder];
    case "installed":
      return [path.dirname(folder)];
    case "explicit":
      return [folder, path.dirname(path.dirname(folder))];
  }
}
