import { randomUUID } from "node:crypto";
import { constants } from "node:fs";
import { copyFile, mkdir, readdir, stat } from "node:fs/promises";
import path from "node:path";
import { asPlainRecord, isPlainRecord, sanitizeDisplayName } from "@ostrel/protocol/records";
import type { OpenQuestion } from "@ostrel/shell/port";
import { startsWhenOpened } from "../files/doc-file-access";
import { readSmallFile, writeFileAtomic } from "../util/files";
import { isPathInside, realPathOf } from "../util/paths";

const RECORD_FILE = "project.json";
const MATERIALS = "materials";
const MAX_RECORD_BYTES = 64 * 1024;
const MAX_MATERIALS = 100;
const PROJECT_ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

/** A folder for one document: what it is made from, and what it becomes. */
export interface DocProject {
  readonly id: string;
  readonly name: string;
  readonly directory: string;
  readonly createdAt: number;
}

/** Keeps document projects, each in a folder of its own below the root. */
export function createDocProjectManager({ root }: { readonly root: string }) {
  const folderOf = (id: unknown): string => {
    if (typeof id !== "string" || !PROJECT_ID.test(id)) throw new TypeError("invalid document project");
    return path.join(root, id);
  };

  const read = async (id: string): Promise<DocProject> => {
    const directory = folderOf(id);
    const record: unknown = JSON.parse(
      (await readSmallFile(path.join(directory, RECORD_FILE), MAX_RECORD_BYTES)).toString("utf8"),
    );
    const { name, createdAt } = asPlainRecord(record) ?? {};
    if (typeof name !== "string" || typeof createdAt !== "number") throw new Error("invalid document project record");
    return { id, name, directory, createdAt };
  };

  /** `report.md` beside an earlier one becomes `report 2.md`. */
  const copyBeside = async (source: string, folder: string): Promise<string> => {
    const { name, ext } = path.parse(source);
    for (let count = 1; ; count += 1) {
      const target = path.join(folder, count === 1 ? name + ext : `${name} ${count}${ext}`);
      try {
        await copyFile(source, target, constants.COPYFILE_EXCL);
        return target;
      } catch (error) {
        if (!(error instanceof Error && "code" in error && error.code === "EEXIST")) throw error;
      }
    }
  };

  return {
    /** The newest first. A folder without a readable record is none of ours. */
    async list(): Promise<DocProject[]> {
      const names = await readdir(root).catch(() => []); // no project yet
      const projects = await Promise.all(
        names.filter((name) => PROJECT_ID.test(name)).map((id) => read(id).catch(() => null)),
      );
      return projects.filter((project) => project !== null).sort((a, b) => b.createdAt - a.createdAt);
    },

    async create(input: unknown): Promise<DocProject> {
      const name = sanitizeDisplayName(asPlainRecord(input)?.["name"]);
      if (name === "") throw new TypeError("a document project needs a name");
      const id = randomUUID();
      const directory = folderOf(id);
      const createdAt = Date.now();
      await mkdir(path.join(directory, MATERIALS), { recursive: true, mode: 0o700 });
      await writeFileAtomic(path.join(directory, RECORD_FILE), JSON.stringify({ version: 1, name, createdAt }));
      return { id, name, directory, createdAt };
    },

    /** Copies the files that the user picks. The answer names them relative to the project. */
    async importMaterials(
      input: unknown,
      pickFiles: (question: OpenQuestion) => Promise<readonly string[]>,
    ): Promise<{ readonly files: readonly string[] }> {
      const { directory } = await read(isPlainRecord(input) ? String(input["projectId"]) : "");
      const picked = await pickFiles({ title: "选择资料", many: true });
      const folder = path.join(directory, MATERIALS);
      const files: string[] = [];
      for (const source of picked.slice(0, MAX_MATERIALS)) {
        if (!(await stat(source)).isFile()) continue;
        files.push(path.relative(directory, await copyBeside(source, folder)).replaceAll(path.sep, "/"));
      }
      return { files };
    },

    async openFile(input: unknown, openPath: (file: string) => Promise<string>): Promise<{ readonly opened: true }> {
      const { projectId, relativePath } = asPlainRecord(input) ?? {};
      const project = await realPathOf(folderOf(projectId));
      const isRelative = typeof relativePath === "string" && relativePath !== "" && !path.isAbsolute(relativePath);
      if (!project.ok || !isRelative) throw new TypeError("invalid document project file");
      const file = await realPathOf(path.join(project.path, relativePath));
      // Behind a link the path may lead anywhere.
      const isAllowed = file.ok && isPathInside(project.path, file.path) && !(await startsWhenOpened(file.path));
      if (!isAllowed) throw new TypeError("invalid document project file");
      const failure = await openPath(file.path);
      if (failure !== "") throw new Error("the system can't open this file");
      return { opened: true };
    },
  };
}
