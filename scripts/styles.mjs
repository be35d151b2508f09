// Checks that styles keep to the order of the folders, too: the classes that a view names get their look in its own
// folder or in a lower one.
import { readdirSync, readFileSync } from "node:fs";
import { join, sep } from "node:path";
import { PAGES } from "./folders.cjs";
import { ROOT } from "./setup.mjs";

const SOURCES = join(ROOT, "packages", "app", "src");
const names = readdirSync(SOURCES, { recursive: true });

const read = (ending) =>
  names
    .filter((name) => name.endsWith(ending) && !name.includes(".test."))
    .map((name) => ({ file: name.split(sep).join("/"), text: readFileSync(join(SOURCES, name), "utf8") }));
const levelOf = (file) => PAGES.findLastIndex((folder) => file.startsWith(`${folder}/`));

/**
 * For each class the lowest folder that styles it by itself. `.list > .row` doesn't count: it only places a row that
 * another folder may have drawn.
 */
const levels = new Map();
for (const { file, text } of read(".css")) {
  const around = [];
  for (const [, selectors, mark] of text.replaceAll(/\/\*.*?\*\//gs, "").matchAll(/([^{};]*)([{};])/g)) {
    if (mark === "}") around.pop();
    if (mark !== "{") continue;
    const isNested = around.some((outer) => !outer.startsWith("@"));
    around.push(selectors.trim());
    for (const [, name] of isNested ? [] : selectors.matchAll(/(?:^|,)\s*\.([\w-]+)(?=[^\s>+~]*\s*(?:,|$))/g)) {
      levels.set(name, Math.min(levels.get(name) ?? Number.POSITIVE_INFINITY, levelOf(file)));
    }
  }
}
const wrong = read(".tsx").flatMap(({ file, text }) =>
  [...text.matchAll(/className=(?:"([^"]*)"|\{([^}]*)\})/g)]
    .flatMap(([, text, code]) => text ?? [...code.matchAll(/["'`]([^"'`]*)["'`]/g)].map(([, each]) => each))
    .flatMap((text) => text.split(/\s+/))
    .filter((name) => levels.get(name) > levelOf(file))
    .map((name) => `packages/app/src/${file}: the class "${name}" belongs to a higher folder`),
);
for (const line of new Set(wrong)) console.log(line);
process.exitCode = wrong.length === 0 ? 0 : 1;
