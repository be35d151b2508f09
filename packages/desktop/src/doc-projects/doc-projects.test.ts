import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { freshFolder } from "../../test/fake-shell";
import { createDocProjectManager } from "./doc-projects";

it("keeps a project with copies of its materials, and opens nothing outside of it", async () => {
  using folder = freshFolder();
  const root = path.join(folder.path, "projects");
  const projects = createDocProjectManager({ root });
  expect(await projects.list()).toEqual([]);
  await expect(projects.create({ name: " \n" })).rejects.toThrow(TypeError);
  const project = await projects.create({ name: "Annual report" });
  mkdirSync(path.join(root, "something-else"));
  expect(await projects.list()).toEqual([project]);

  const source = path.join(folder.path, "facts.md");
  writeFileSync(source, "first");
  const pick = async () => [source, folder.path];
  expect(await projects.importMaterials({ projectId: project.id }, pick)).toEqual({ files: ["materials/facts.md"] });
  writeFileSync(source, "second");
  expect(await projects.importMaterials({ projectId: project.id }, pick)).toEqual({ files: ["materials/facts 2.md"] });
  expect(readFileSync(path.join(project.directory, "materials", "facts.md"), "utf8")).toBe("first");

  const opened: string[] = [];
  const open = (relativePath: string, projectId = project.id) =>
    projects.openFile({ projectId, relativePath }, async (file) => {
      opened.push(path.basename(file));
      return "";
    });
  await open("materials/facts.md");
  symlinkSync(source, path.join(project.directory, "link.md"));
  for (const wrong of ["../../facts.md", source, "link.md", "", "missing.md"])
    await expect(open(wrong)).rejects.toThrow();
  await expect(open("facts.md", "..")).rejects.toThrow(TypeError);
  expect(opened).toEqual(["facts.md"]);
});
