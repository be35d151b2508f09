import { expect, test } from "vitest";
import { settle } from "../../../test/clock";
import { HANDBOOK, knowledgeHost, PROFILE } from "../../../test/knowledgeHost";
import { rememberKnowledgeProjectNames } from "../../state/knowledgeProjectNames";
import {
  groupAgents,
  groupSkills,
  normalizeSkillEntry,
  readMarketAgents,
  removableSkillFolder,
  splitCommandLine,
} from "./engineLists";
import { createKnowledgeBrowser } from "./knowledgeBrowser";

const SKILLS = [
  { name: "Knowledge", location: "builtin" },
  { name: "fmt", location: "/opt/plugins/fmt", description: "Two  blanks" },
  {},
  { name: "knowledge", location: "C:\\Users\\a\\.config\\orvane\\skill\\k" },
  { name: "tides", location: "/repo/.orvane/skills/plugins" },
].map(normalizeSkillEntry);

test.each([
  ["", ["mine: knowledge", "orvane: tides", "marketplace: fmt", "builtin: 未命名技能 3"]],
  ["  ", ["marketplace: fmt"]],
  ["repo", []],
])("skills for the search '%s'", (query, groups) => {
  expect(groupSkills(SKILLS, query).map(({ kind, skills }) => `${kind}: ${skills.map(({ name }) => name)}`)).toEqual(
    groups,
  );
});

test.each([
  ["/home/a/.config/orvane/skill/alpha/SKILL.md", "alpha"],
  ["C:\\Users\\a\\.config\\orvane\\skill\\Tide tables\\", "Tide tables"],
  ["/home/a/.config/orvane/skill/group/alpha/SKILL.md", undefined],
  ["/home/a/.config/orvane/skill", undefined],
  ["/home/a/.config/orvane/plugins/alpha/SKILL.md", undefined],
])("the skill at %s goes with the folder %s", (location, folder) => {
  expect(removableSkillFolder({ name: "beta", description: "", location })).toBe(folder);
});

test.each([
  ["  bunx  server \t --all ", ["bunx", "server", "--all"]],
  [
    `"C:\\Program Files\\node" '/a b/it "is".js' --dir="a b"`,
    ["C:\\Program Files\\node", '/a b/it "is".js', "--dir=a b"],
  ],
  ["say it's", ["say", "it's"]],
  [`--opts={"n":1} --more='{"n": 2}' say"so"`, ['--opts={"n":1}', '--more={"n": 2}', 'say"so"']],
])("the command %j", (line, words) => {
  expect(splitCommandLine(line)).toEqual(words);
});

test("agents stand by category, unknown ones last and hidden ones nowhere", () => {
  const agents = readMarketAgents([
    { name: "a", category: "tides" },
    { name: "b", category: " " },
    { name: "c", category: "review", useWhen: "Before a Merge" },
    { name: "d", category: "coding", hidden: true },
  ]);
  const categories = (query: string) => groupAgents(agents, query).map(({ category }) => category);
  expect(categories("")).toEqual(["review", "general", "tides"]);
  expect(categories(" merge ")).toEqual(["review"]);
});

async function browsing() {
  const host = knowledgeHost();
  const browser = createKnowledgeBrowser();
  browser.start();
  await settle();
  browser.browse(HANDBOOK.id);
  return { host, browser, state: browser.getSnapshot };
}
const SEARCH = { query: "tide", method: "hybrid", revision: "" };

test("remembered projects show without permissions until the live list is there", async () => {
  const host = knowledgeHost();
  rememberKnowledgeProjectNames(PROFILE.endpoint, PROFILE.actor.id, [HANDBOOK]);
  const live = host.answers["project-list"]?.();
  const release = host.hold("project-list");
  const browser = createKnowledgeBrowser();
  browser.start();
  await settle();
  expect(browser.getSnapshot().list).toMatchObject({ cached: true, projects: [{ role: "unverified" }] });
  release(live);
  await settle();
  expect(browser.getSnapshot().list?.projects).toEqual(host.projects);
});

test("another account ends a search, and takes the choices with it", async () => {
  const { host, browser, state } = await browsing();
  const release = host.hold("search");
  browser.search(SEARCH);
  host.account.accountVersion = 2;
  host.announce("configuration");
  release({ result: [{ path: "late.md" }] });
  await settle();
  expect(state()).toMatchObject({ browseProjectId: "", pages: undefined, list: { accountVersion: 2 } });
  expect(host.count("cancel")).toBe(1);
});

test("a page is read in the revision that it was found in", async () => {
  const { host, browser, state } = await browsing();
  host.answers["search"] = () => ({ result: { hits: [{ document: { path: "a.md" }, revision: "found" }] } });
  host.answers["read"] = () => ({ result: { markdown: "# A" } });
  browser.search(SEARCH);
  await settle();
  for (const page of state().pages ?? []) browser.openPage(page, "typed");
  await settle();
  expect(host.asked.at(-1)).toMatchObject({ action: "read", revision: "found", expectedAccountVersion: 1 });
  expect(state().page).toMatchObject({ path: "a.md", content: "# A", revision: "found" });
});

test("a failure is told, and a list that fails isn't asked for again and again", async () => {
  const host = knowledgeHost();
  host.answers["project-list"] = () => new Error("offline");
  const browser = createKnowledgeBrowser();
  browser.start();
  await settle();
  expect(browser.getSnapshot()).toMatchObject({ error: "offline", running: undefined });
  expect(host.count("project-list")).toBe(1);
});
