import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, it } from "vitest";
import { WEATHER_SERVICES } from "../state/weather";
import { CATALOGUE } from "./catalogue";
import { PHRASEBOOK } from "./phrasebook";
import { withSingulars } from "./singular";

const CATALOGUE_FOLDER = join("i18n", "catalogue", "/");
const engineRecords = fileURLToPath(new URL("../../../protocol/src/engine.ts", import.meta.url));

/** A figure before a plural. What follows these figures is no count of things: "Version {version} contains …". */
const COUNTED_PLURAL = /\{(?:n|m|count|total)\} (?!(?:is|has|was|needs)\b)[a-z]+(?<!s)s\b/;

/** "tasks.md" looks like a key of the family `tasks`. */
const FILE_NAME = /\.(?:md|json|html|css|txt|ts|tsx|js|png|svg|pdf|log)$/;

function dottedNames(source: string): string[] {
  const names = Array.from(source.matchAll(/"([A-Za-z]\w*(?:\.[\w-]+)+)"/g), ([, name = ""]) => name);
  return names.filter((name) => !FILE_NAME.test(name));
}

/** The sources in a folder, without tests, by file. */
function readSources(path: string): Map<string, string> {
  const folder = fileURLToPath(new URL(path, import.meta.url));
  return new Map(
    readdirSync(folder, { recursive: true, encoding: "utf8" })
      .filter((file) => /\.tsx?$/.test(file) && !/\.test\.tsx?$/.test(file))
      .map((file) => [file, readFileSync(join(folder, file), "utf8")]),
  );
}

/** The pages. */
const sources = readSources("..");

it("has lost no key and has none twice", () => {
  // Many keys are only put together at run time: neither the compiler nor the next test would miss them.
  expect(CATALOGUE.size).toBeGreaterThanOrEqual(3454);
  const written = Array.from(sources)
    .filter(([file]) => file.startsWith(CATALOGUE_FOLDER))
    .flatMap(([, source]) => Array.from(source.matchAll(/^ {2}"([^"]+)": \[/gm), ([, key]) => key));
  expect(written.filter((key, index) => written.indexOf(key) !== index)).toEqual([]);
  expect(written.length).toBe(CATALOGUE.size);
});

it("has the same placeholders in both languages, and no loose brace", () => {
  const variables = (text: string) => [...new Set(text.match(/\{\w+\}/g))].sort().join();
  const mistakes = Array.from(CATALOGUE).filter(
    ([, [chinese, english]]) =>
      variables(chinese) !== variables(english) || /[{}]/.test((chinese + english).replace(/\{\w+\}/g, "")),
  );
  expect(mistakes).toEqual([]);
});

it("has every key that the source names", () => {
  const families = new Set(Array.from(CATALOGUE.keys(), (key) => key.split(".", 1)[0]));
  // The engine's events look like keys of the same families.
  const events = new Set(dottedNames(readFileSync(engineRecords, "utf8")));
  const unknown: string[] = [];
  for (const [file, source] of sources) {
    if (!source.includes('/translate"')) continue;
    for (const name of dottedNames(source)) {
      if (families.has(name.split(".", 1)[0]) && !CATALOGUE.has(name) && !events.has(name)) {
        unknown.push(`${file}: ${name}`);
      }
    }
    for (const [, start = ""] of source.matchAll(/translate(?:Dynamic)?\(`([^`$]+)\$\{/g)) {
      if (!Array.from(CATALOGUE.keys()).some((key) => key.startsWith(start))) unknown.push(`${file}: ${start}…`);
    }
  }
  expect(unknown).toEqual([]);
});

it("is the only place of the texts that are stored and compared", () => {
  const values = Array.from(CATALOGUE).filter(([key]) =>
    /^(?:conversation|shell)\.notice\.|^shell\.questionNeeded$/.test(key),
  );
  const copies: string[] = [];
  for (const [file, source] of sources) {
    if (file.startsWith(CATALOGUE_FOLDER)) continue;
    for (const [key, [chinese]] of values) if (source.includes(`"${chinese}"`)) copies.push(`${file}: ${key}`);
  }
  expect(copies).toEqual([]);
});

/** The phrasebook's texts that don't stand in the code: engines may send them. */
const FROM_ELSEWHERE = [
  "请在桌面 Ostrel 设置中保存个人令牌",
  "无法读取项目，请更新并重启 Ostrel",
  "无法确认默认项目，请重新打开知识库检查",
  "请选择一个可访问项目",
  "此功能需要在 Orvane 桌面端中使用",
  "项目列表响应无效",
  "创建项目响应无效",
  "导入材料响应无效",
  "无法打开文件",
  "草稿包含知识库来源，请先从＋选择对应的默认项目，或移除来源",
  "来源与当前知识库项目不一致，请重新选择项目或移除不匹配的来源",
  "工作区已切换，草稿已保留",
];

it("has the English of Chinese texts as the code says them now", () => {
  // A text is found as a whole: reworded in the code alone, it would be shown in Chinese.
  const host = readSources("../../../desktop/src");
  const code = [...sources, ...host].filter(([file]) => !file.endsWith("phrasebook.ts")).map(([, source]) => source);
  const unsaid = Array.from(PHRASEBOOK.keys()).filter((text) => !code.some((source) => source.includes(`"${text}"`)));
  expect(unsaid).toEqual(FROM_ELSEWHERE);
});

it("has the English of every Chinese error in the code", () => {
  const missing = Array.from(sources).flatMap(([file, source]) => {
    // Cloud tasks are switched off and have no English.
    const errors = file.startsWith("cloud")
      ? []
      : source.matchAll(/(?:Error|unreadable|translatePhrase)\(\s*"([^"]*\p{Script=Han}[^"]*)"/gu);
    return Array.from(errors, ([, text = ""]) => text).filter((text) => !PHRASEBOOK.has(text));
  });
  expect(missing).toEqual([]);
});

it("tells notices apart by their Chinese text alone", () => {
  const notices = Array.from(CATALOGUE).filter(([key]) => key.startsWith("conversation.notice."));
  const texts = notices.map(([, [chinese]]) => chinese);
  expect(new Set(texts).size).toBe(notices.length);
  expect(texts.filter((text) => PHRASEBOOK.has(text) || text.includes("{"))).toEqual([]);
});

it.each(["settings.weatherHint", "settings.weatherInfoHint"])("%s names the services that are really asked", (key) => {
  const hosts = Object.values(WEATHER_SERVICES).map((url) => new URL(url).host);
  for (const text of CATALOGUE.get(key) ?? []) {
    expect(text.match(/[a-z0-9-]+(?:\.[a-z0-9-]+)+/g)?.sort()).toEqual([...hosts].sort());
  }
});

it("speaks of one thing in the singular, and only of one", () => {
  const plurals = Array.from(CATALOGUE).flatMap(([key, [, english]]) => {
    const names = Array.from(english.matchAll(/\{(\w+)\}/g), ([, name]) => name);
    const withAll = (value: number) => Object.fromEntries(names.map((name) => [name, value]));
    expect(withSingulars(english, withAll(2))).toBe(english);
    const one = withSingulars(english, withAll(1));
    return COUNTED_PLURAL.test(one) ? [`${key}: ${one}`] : [];
  });
  expect(plurals).toEqual([]);
  const changed = "{n} workflows need attention, {name} has {lines} lines";
  expect(withSingulars(changed, { n: 1, name: "1 files", lines: 11 })).toBe(
    "{n} workflow needs attention, {name} has {lines} lines",
  );
  expect(withSingulars("{name} files", { name: "1" })).toBe("{name} files");
});
