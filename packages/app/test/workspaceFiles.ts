import type { SpecFiles } from "../src/knowledge/spec/reader";
import { ApiResponseError } from "../src/util/engineHttp";

/** The engine's view of a workspace that holds these texts, by path. The record may be changed later. */
export function workspaceFiles(texts: Readonly<Record<string, string>>): SpecFiles {
  return {
    async listFiles(directory, folder = "") {
      const below = Object.keys(texts).flatMap((path) =>
        path.startsWith(`${folder}/`) ? path.slice(folder.length + 1).split("/", 1) : [],
      );
      if (below.length === 0) throw new ApiResponseError(404, `There is no ${folder}`);
      return [...new Set(below)].map((name) => {
        const path = `${folder}/${name}`;
        const type = path in texts ? "file" : "directory";
        return { name, path, type, absolute: `${directory}/${path}`, ignored: false };
      });
    },
    async fileContent(_directory, path) {
      const content = texts[path];
      if (content === undefined) throw new Error(`There is no ${path}`);
      return { type: "text", content };
    },
  };
}
