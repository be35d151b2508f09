#!/usr/bin/env node
// Checks the texts of the pages: `node packages/app/scripts/catalogue.mjs`. Mistakes are listed and give status 1.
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

/** @returns {string[]} what is wrong with the texts, a line for each mistake */
export function checkCatalogue(folder = join(i18n, "catalogue"), placeholders = readPlaceholders()) {
  const mistakes = [];
  const places = new Map();
  for (const file of readdirSync(folder).filter((name) => name.endsWith(".json"))) {
    const name = basename(file, ".json");
    const text = readFileSync(join(folder, file), "utf8");
    // Parsing keeps only the last of two equal keys, so they are counted in the text.
    for (const [, key] of text.matchAll(/^\s*"([^"]+)":/gm)) {
      if (places.has(key)) mistakes.push(`${name}: ${key} stands in ${places.get(key)} too`);
      places.set(key, name);
    }
    for (const [key, texts] of Object.entries(JSON.parse(text))) {
      if (!Array.isArray(texts) || texts.length !== 2 || texts.some((entry) => typeof entry !== "string")) {
        mistakes.push(`${name}: ${key} needs a text in both languages`);
        continue;
      }
      const expected = [...(placeholders.get(key) ?? [])].sort().join(", ");
      for (const entry of texts) {
        const found = [...new Set(Array.from(entry.matchAll(/\{(\w+)\}/g), ([, variable]) => variable))];
        if (found.sort().join(", ") !== expected) {
          mistakes.push(`${name}: ${key} has the placeholders (${found}), expected (${expected}): ${entry}`);
        }
        if (/[{}]/.test(entry.replace(/\{\w+\}/g, ""))) mistakes.push(`${name}: ${key} has a loose brace: ${entry}`);
      }
    }
  }
  for (const key of placeholders.keys()) if (!places.has(key)) mistakes.push(`placeholders.ts: ${key} is no key`);
  return mistakes;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const mistakes = checkCatalogue();
  for (const mistake of mistakes) console.error(mistake);
  if (mistakes.length > 0) process.exitCode = 1;
  else console.log("Every text is written.");
}
