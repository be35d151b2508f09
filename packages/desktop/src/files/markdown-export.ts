import { randomBytes } from "node:crypto";
import { constants } from "node:fs";
import { access, open, realpath, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import type { MarkdownSaveInput, MarkdownSaveResult } from "@ostrel/protocol/bridge";
import { asPlainRecord } from "@ostrel/protocol/records";
import { sanitizeMarkdownFilename } from "@ostrel/protocol/text";
import type { SaveQuestion, Shell } from "@ostrel/shell/port";
import type { PageRequest } from "../ipc/router";
import { moveInPlace } from "../util/files";
import { errorCode } from "../util/paths";

const MAX_MARKDOWN_CONTENT_CHARS = 20_971_520;
const MAX_PROPOSED_NAME_CHARS = 512;

function parseMarkdownSaveInput(value: unknown): MarkdownSaveInput {
  const { defaultName, content } = asPlainRecord(value) ?? {};
  if (typeof defaultName !== "string" || typeof content !== "string") {
    throw new TypeError("invalid Markdown save input");
  }
  if (defaultName.length > MAX_PROPOSED_NAME_CHARS || content.length > MAX_MARKDOWN_CONTENT_CHARS) {
    throw new RangeError("Markdown export is too large");
  }
  return { defaultName: sanitizeMarkdownFilename(defaultName), content };
}

async function saveMarkdownWithDialog(
  input: MarkdownSaveInput,
  operations: {
    readonly showSaveDialog: (question: SaveQuestion) => Promise<string | null>;
    readonly write: (file: string, text: string) => Promise<void>;
  },
): Promise<MarkdownSaveResult> {
  const file = await operations.showSaveDialog({
    path: input.defaultName,
    filters: [{ name: "Markdown", extensions: ["md"] }],
  });
  if (!file) return { saved: false };
  await operations.write(file, input.content);
  return { saved: true, path: file };
}

export function createMarkdownExport(shell: Pick<Shell, "dialogs">) {
  return {
    async saveMarkdown({ window }: PageRequest, value: unknown): Promise<MarkdownSaveResult> {
      const input = parseMarkdownSaveInput(value);
      const { dialogs } = shell;
      if (!dialogs) throw new Error("This machine shows no file dialogs");
      return saveMarkdownWithDialog(input, {
        showSaveDialog: (question) => dialogs.save(window, question),
        write: replaceFile,
      });
    },
  };
}

/**
 * Replaces a file that the user chose. The old one stays until the new one is whole: a full disk must not cost it. Its
 * rights stay too, and a link keeps pointing to its file.
 */
export async function replaceFile(chosen: string, text: string): Promise<void> {
  const file = await realpath(chosen).catch(() => chosen);
  const old = await stat(file).catch(() => null);
  // A rename would replace a write-protected file as well.
  if (old) await access(file, constants.W_OK);
  // A pipe or a device is written to, never replaced.
  if (old && !old.isFile()) return writeFile(file, text, "utf8");
  const beside = path.join(path.dirname(file), `.ostrel-${randomBytes(8).toString("hex")}.tmp`);
  let handle: Awaited<ReturnType<typeof open>>;
  try {
    handle = await open(beside, "wx", old ? 0o600 : 0o666);
  } catch (error) {
    // The folder takes no new file, but the chosen one may still be writable.
    if (!["EACCES", "EPERM", "EROFS"].includes(errorCode(error))) throw error;
    await writeFile(file, text, "utf8");
    return;
  }
  try {
    try {
      await handle.writeFile(text, "utf8");
      // Given at the open, the rights would be cut by the umask. Some file systems keep none.
      if (old) await handle.chmod(old.mode & 0o777).catch(() => {});
      await handle.sync();
    } finally {
      await handle.close();
    }
    await moveInPlace(beside, file);
  } catch (error) {
    await rm(beside, { force: true });
    throw error;
  }
}
