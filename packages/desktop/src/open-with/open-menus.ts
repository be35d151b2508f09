import path from "node:path";
import { pathToFileURL } from "node:url";
import type { OpenTarget } from "@ostrel/protocol/bridge";
import { htmlEscape } from "@ostrel/protocol/text";
import type { MenuItem, Shell } from "@ostrel/shell/port";
import { isArchive } from "../files/file-types";
import { ADD_TO_CHAT_ID } from "../menus/context-menus";
import type { launchDetached } from "../util/process";
import { OPEN_WITH_TEXTS } from "../util/texts";
import type { ApplicationIcons } from "./application-icons";
import { macFileApplications, wpsExecutableForFile } from "./file-applications";
import { defaultWorkspaceOpenTarget, folderArguments, workspaceOpenTargets } from "./folder-applications";
import type { MachineProbes } from "./probes";

/** The items of the open-with and file menus. The host builds every action: a page names a path, never a program. */
export function createOpenMenus(parts: {
  readonly shell: Pick<Shell, "system" | "clipboard">;
  readonly probes: MachineProbes;
  readonly icons: ApplicationIcons;
  readonly launch: typeof launchDetached;
}) {
  const { shell, probes, icons, launch } = parts;
  const { platform } = probes;
  const byPlatform = (mac: string, windows: string, other: string) =>
    platform === "darwin" ? mac : platform === "win32" ? windows : other;

  const openDefault = (file: string) => () => {
    shell.system.openPath(file).catch(() => {
      // The system shows its own message when nothing opens a file.
    });
  };
  const reveal = (file: string): MenuItem => ({
    label: byPlatform(OPEN_WITH_TEXTS.revealInFinder, OPEN_WITH_TEXTS.revealInExplorer, OPEN_WITH_TEXTS.reveal),
    click: () => shell.system.reveal(file),
  });
  const copyPath = (file: string): MenuItem => ({
    label: OPEN_WITH_TEXTS.copyPath,
    click: () => shell.clipboard.write(file),
  });
  const withIcon = (icon: string): Partial<MenuItem> => (icon ? { icon } : {});

  async function workspaceOpenTarget(folder: string): Promise<OpenTarget> {
    const target = defaultWorkspaceOpenTarget(probes);
    const hasApplication = target.path !== null && (await probes.exists(target.path));
    const iconDataURL = hasApplication ? await icons.applicationIcon(target.path) : await icons.fileIcon(folder);
    return { label: target.label, iconDataURL };
  }

  return {
    workspaceOpenTarget,

    async fileOpenTarget(file: string): Promise<OpenTarget> {
      const { defaultApplication } =
        platform === "darwin" ? await macFileApplications(probes, file) : { defaultApplication: null };
      if (!defaultApplication) {
        return { label: OPEN_WITH_TEXTS.defaultApplication, iconDataURL: await icons.fileIcon(file) };
      }
      const { label, path: application } = defaultApplication;
      return { label, iconDataURL: await icons.applicationIcon(application) };
    },

    async workspaceOpenMenu(folder: string): Promise<MenuItem[]> {
      const [standard, targets] = await Promise.all([workspaceOpenTarget(folder), workspaceOpenTargets(probes)]);
      const targetIcons = await Promise.all(targets.map((target) => icons.applicationIcon(target.path)));
      return [
        { label: standard.label, click: openDefault(folder), ...withIcon(standard.iconDataURL) },
        ...targets.map((target, index) => ({
          label: target.label,
          click: () => launch(target.command, folderArguments(target, folder)),
          ...withIcon(targetIcons[index] ?? ""),
        })),
        { separator: true },
        reveal(folder),
      ];
    },

    async fileOpenMenu(file: string): Promise<MenuItem[]> {
      const items: MenuItem[] = [];
      if (platform === "darwin") {
        const { applications, defaultApplication } = await macFileApplications(probes, file);
        for (const application of applications) {
          items.push({
            label: application.label + (application === defaultApplication ? OPEN_WITH_TEXTS.defaultMark : ""),
            click: () => launch("/usr/bin/open", ["-a", application.path, file]),
            ...withIcon(await icons.applicationIcon(application.path)),
          });
        }
      }
      if (platform === "win32") {
        items.push({
          label: OPEN_WITH_TEXTS.otherApplication,
          // Without quotes: `OpenAs_RunDLL` takes all that follows for the file's name.
          click: () => launch("rundll32.exe", ["shell32.dll,OpenAs_RunDLL", file], { verbatim: true }),
        });
      }
      if (items.length === 0) {
        const icon = withIcon(await icons.fileIcon(file));
        items.push({ label: OPEN_WITH_TEXTS.defaultApplication, click: openDefault(file), ...icon });
      }
      return [
        ...items,
        { separator: true },
        { label: OPEN_WITH_TEXTS.openContainingFolder, click: openDefault(path.dirname(file)) },
      ];
    },

    async fileContextMenu(file: string, options: { readonly addToChat?: boolean } = {}): Promise<MenuItem[]> {
      const wps = isArchive(file) ? null : await wpsExecutableForFile(probes, file);
      const openWith: MenuItem[] = [
        ...(wps ? [{ label: "WPS Office", click: () => launch(wps.command, wps.args) }] : []),
        { label: OPEN_WITH_TEXTS.systemDefault, click: openDefault(file) },
      ];
      return [
        { label: OPEN_WITH_TEXTS.openFile, click: openDefault(file) },
        {
          label: byPlatform(
            OPEN_WITH_TEXTS.openInFinder,
            OPEN_WITH_TEXTS.openInExplorer,
            OPEN_WITH_TEXTS.openContainingFolder,
          ),
          click: openDefault(path.dirname(file)),
        },
        { label: OPEN_WITH_TEXTS.openWith, items: openWith },
        { separator: true },
        copyPath(file),
        ...(options.addToChat ? [{ id: ADD_TO_CHAT_ID, label: OPEN_WITH_TEXTS.addToChat }] : []),
        {
          label: OPEN_WITH_TEXTS.copyFile,
          click: () => copyFileReference(shell.clipboard, file, platform),
        },
        reveal(file),
      ];
    },

    directoryContextMenu: (folder: string): MenuItem[] => [
      { label: OPEN_WITH_TEXTS.openFolder, click: openDefault(folder) },
      { separator: true },
      copyPath(folder),
    ],
  };
}

/** Puts a file on the clipboard, so that applications which take files can paste the file itself. */
export function copyFileReference(clipboard: Shell["clipboard"], file: string, platform: string): Promise<void> {
  const title = path.basename(file);
  if (platform !== "darwin") return clipboard.write(file, { title });
  const escaped = file.replace(/[&<>]/g, (character) => htmlEscape(character));
  const list =
    '<?xml version="1.0" encoding="UTF-8"?>' +
    '<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">' +
    `<plist version="1.0"><array><string>${escaped}</string></array></plist>`;
  const types = { "public.file-url": pathToFileURL(file).href, NSFilenamesPboardType: list };
  return clipboard.write(file, { title, types });
}
