#!/usr/bin/env node
// Checks the texts of the pages: `node packages/app/scripts/catalogue.mjs [--complete] [FILE …]`.
// Lists what is still to be written, by file; names given as FILE ("shell") list their keys too. Mistakes give status 1;
// with --complete a missing text is a mistake.
import { readdirSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";

const i18n = fileURLToPath(new URL("../src/i18n/", import.meta.url));

/** The placeholders that each key's texts must have. */
function readPlaceholders() {
  const source = readFileSync(join(i18n, "placeholders.ts"), "utf8");
  const entries = source.matchAll(/^ {2}"([^"]+)": \[([^\]]*)\],$/gm);
  return new Map(Array.from(entries, ([, key, names]) => [key, names.match(/\w+/g) ?? []]));
}

/** @returns {{ gaps: Map<string, string[]>, mistakes: string[] }} keys without one or both texts by file; what is wrong */
export function checkCatalogue(folder = join(i18n, "catalogue"), placeholders = readPlaceholders()) {
  const gaps = new Map();
  const mistakes = [];
  const places = new Map();
  for (const file of readdirSync(folder).filter((name) => name.endsWith(".json"))) {
    const name = basename(file, ".json");
    const text = readFileSync(join(folder, file), "utf8");
    const missing = [];
    // Parsing keeps only the last of two equal keys, so they are counted in the text.
    for (const [, key] of text.matchAll(/^\s*"([^"]+)":/gm)) {
      if (places.has(key)) mistakes.push(`${name}: ${key} stands in ${places.get(key)} too`);
      places.set(key, name);
    }
    for (const [key, texts] of Object.entries(JSON.parse(text))) {
      const isEntry = Array.isArray(texts) && texts.length === 2;
      if (!isEntry || texts.some((entry) => entry !== null && typeof entry !== "string")) {
        mistakes.push(`${name}: ${key} is no pair of texts`);
        continue;
      }
      if (texts.includes(null)) missing.push(key);
      const expected = [...(placeholders.get(key) ?? [])].sort().join(", ");
      for (const entry of texts.filter((value) => value !== null)) {
        const found = [...new Set(Array.from(entry.matchAll(/\{(\w+)\}/g), ([, variable]) => variable))];
        if (found.sort().join(", ") !== expected) {
          mistakes.push(`${name}: ${key} has the placeholders (${found}), expected (${expected}): ${entry}`);
        }
        if (/[{}]/.test(entry.replace(/\{\w+\}/g, ""))) mistakes.push(`${name}: ${key} has a loose brace: ${entry}`);
      }
    }
    if (missing.length > 0) gaps.set(name, missing);
  }
  for (const key of placeholders.keys()) if (!places.has(key)) mistakes.push(`placeholders.ts: ${key} is no key`);
  return { gaps, mistakes };
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const [options, files] = [true, false].map((flag) =>
    process.argv.slice(2).filter((word) => word.startsWith("--") === flag),
  );
  const { gaps, mistakes } = checkCatalogue();
  for (const [name, keys] of gaps) {
    console.log(`${name}: ${keys.length} keys lack a text`);
    if (files.includes(name)) console.log(keys.map((key) => `  ${key}`).join("\n"));
  }
  if (gaps.size === 0) console.log("Every text is written.");
  for (const mistake of mistakes) console.error(mistake);
  if (mistakes.length > 0 || (options.includes("--complete") && gaps.size > 0)) process.exitCode = 1;
}
