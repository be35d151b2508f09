import { cp, lstat, mkdir, realpath, rm } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import type { SkillInstallResult, SkillRemoveResult } from "@ostrel/protocol/bridge";
import type { Shell } from "@ostrel/shell/port";
import type { PageRequest } from "../ipc/router";
import { pathExists } from "../util/paths";
import { FILE_TEXTS } from "../util/texts";

const INVALID_NAME = { error: "invalid name" } as const;
const REMOVABLE_NAME = /^[a-zA-Z0-9._-]+$/;

/** Installs and removes the user's own skills: folders that the engine loads from the skill home. */
export function createSkills(parts: { readonly shell: Pick<Shell, "dialogs">; readonly home?: string }) {
  const skillHome = path.resolve(parts.home ?? homedir(), ".config", "orvane", "skill");

  /** The folder of this name directly below the skill home; null for anything else. */
  function targetOf(name: string): string | null {
    const target = path.resolve(skillHome, name);
    return path.dirname(target) === skillHome && path.basename(target) === name ? target : null;
  }

  return {
    async installSkill({ window }: PageRequest): Promise<SkillInstallResult | null> {
      const { dialogs } = parts.shell;
      if (!dialogs) throw new Error("This machine shows no file dialogs");
      const [source] = await dialogs.open(window, { title: FILE_TEXTS.pickSkill, folder: true });
      if (!source) return null;
      if (!(await pathExists(path.join(source, "SKILL.md")))) return { error: FILE_TEXTS.noSkill };
      const name = path.basename(source);
      const target = targetOf(name);
      if (target === null) return INVALID_NAME;
      await mkdir(skillHome, { recursive: true });
      // Picked through a link, the link would be copied in place of the folder.
      const [from, to] = await Promise.all([realpath(source), realpath(target).catch(() => target)]);
      // A skill may be picked where it is installed already.
      if (from !== to) await cp(from, to, { recursive: true, force: true, verbatimSymlinks: true });
      return { name, location: target };
    },

    async removeSkill(_request: PageRequest, name: unknown): Promise<SkillRemoveResult> {
      const target = typeof name === "string" && REMOVABLE_NAME.test(name) ? targetOf(name) : null;
      if (target === null) return INVALID_NAME;
      const exists = await lstat(target).then(
        () => true,
        () => false,
      );
      if (!exists) return { error: "not found" };
      await rm(target, { recursive: true });
      return { ok: true };
    },
  };
}
