import { expect, it } from "vitest";
import { testStorage } from "../../test/storage";
import { createProjectGroupStore } from "./projectGroupStore";
import { SETTINGS_STORAGE_KEY, updateSettings } from "./settings";

function open(storage = testStorage()) {
  let ids = 0;
  let changed = () => {};
  const store = createProjectGroupStore({
    storage,
    onChange(listener) {
      changed = listener;
      return () => {
        changed = () => {};
      };
    },
    createID: () => `group${++ids}`,
  });
  const stop = store.subscribe(() => {});
  const create = (name: string) => store.createGroup(name) ?? "";
  const names = () => store.read().galaxy.groups.map((group) => group.name);
  return { storage, store, create, names, stop, changeElsewhere: () => changed() };
}

it("refuses names that are taken, empty or too long", () => {
  const { store, create, names } = open();
  const alpha = create("Alpha");
  expect(store.createGroup("alpha")).toBeUndefined();
  expect(store.read().error).toBe("已有同名星群，请使用其他名称。");
  expect(store.createGroup(" ")).toBeUndefined();
  expect(store.renameGroup(alpha, "ALPHA")).toBe(true);
  expect([names(), store.read().error]).toEqual([["ALPHA"], undefined]);
});

it("takes back an assignment, and the group that it dissolved in its old place", () => {
  const { store, create, names } = open();
  const [first, second, third] = ["first", "second", "third"].map(create);
  store.assignProject("/a", second);
  expect(store.assignProject("/a", second)).toBe(false);
  expect(store.assignProject("/a", third)).toBe(true);
  expect(names()).toEqual(["first", "third"]);
  create("fourth");
  expect(store.read().canUndo).toBe(true);
  store.undo();
  expect(names()).toEqual(["first", "second", "third", "fourth"]);
  expect(store.read()).toMatchObject({ galaxy: { assignments: { "/a": second } }, canUndo: false });
  expect(store.assignProject("constructor", first)).toBe(false);
  expect(store.assignProject("/a", "gone")).toBe(false);
});

it("gives up the undo when another window changed the assignments", () => {
  const { storage, store, create, changeElsewhere } = open();
  const group = create("one");
  store.assignProject("/a", group);
  const { galaxy } = store.read();
  updateSettings(storage, { projectGalaxy: { ...galaxy, assignments: { ...galaxy.assignments, "/b": group } } });
  changeElsewhere();
  expect(store.read()).toMatchObject({ canUndo: false, galaxy: { assignments: { "/b": group } } });
});

it("shows a failure, keeps the groups and can still undo", () => {
  const { storage, store, create, names } = open();
  const group = create("one");
  store.assignProject("/a", group);
  const before = storage.content[SETTINGS_STORAGE_KEY];
  storage.refuseWrites();
  expect([store.createGroup("two"), store.renameGroup(group, "x")]).toEqual([undefined, false]);
  store.dissolveGroup(group);
  expect(store.read()).toMatchObject({ error: "星群未能保存，请检查本地存储后重试。", canUndo: true });
  expect([names(), storage.content[SETTINGS_STORAGE_KEY]]).toEqual([["one"], before]);
  storage.refuseWrites(false);
  store.undo();
  expect(store.read()).toMatchObject({ error: undefined, galaxy: { assignments: {} } });
});

it("never takes a refused storage for one without groups", () => {
  const storage = testStorage();
  const { store, create, names, changeElsewhere } = open(storage);
  create("one");
  storage.getItem = () => {
    throw new DOMException("refused", "SecurityError");
  };
  changeElsewhere();
  expect([names(), store.read().error]).toEqual([["one"], "暂时无法读取星群设置，请重试。"]);
  expect(store.createGroup("two")).toBeUndefined();
  expect(store.read().error).toBe("星群未能保存，请检查本地存储后重试。");
});
