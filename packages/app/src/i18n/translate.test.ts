import { beforeEach, describe, expect, expectTypeOf, it, vi } from "vitest";
import { testPage } from "../../test/page";

/** The language is read when the module loads: each test gets a page of its own. */
async function openPage(locale?: string) {
  vi.resetModules();
  const page = testPage({ storage: locale === undefined ? {} : { "ostrel.locale": locale } });
  return { page, ...(await import("./translate")) };
}

beforeEach(() => {
  vi.resetModules();
});

describe("language", () => {
  it.each([
    ["en", "en"],
    ["EN", "zh-CN"],
    ["en-US", "zh-CN"],
    ["", "zh-CN"],
    [undefined, "zh-CN"],
  ])("reads a stored %j as %s", async (stored, expected) => {
    const { getLocale } = await openPage(stored);
    expect(getLocale()).toBe(expected);
    expect(document.documentElement.lang).toBe(expected);
  });

  it("follows other windows, a cleared storage too", async () => {
    const { page, getLocale, subscribeLocale } = await openPage();
    const heard = vi.fn();
    subscribeLocale(heard);
    page.writeElsewhere("ostrel.locale", "en");
    expect(getLocale()).toBe("en");
    expect(document.documentElement.lang).toBe("en");
    page.writeElsewhere("ostrel.settings", {});
    expect(heard).toHaveBeenCalledTimes(1);
    page.writeElsewhere("ostrel.locale");
    expect(getLocale()).toBe("zh-CN");
  });

  it("changes nothing when the choice can't be stored", async () => {
    const { page, getLocale, setLocale, subscribeLocale } = await openPage();
    const heard = vi.fn();
    subscribeLocale(heard);
    page.storage.refuseWrites();
    expect(setLocale("en")).toBe(false);
    expect([getLocale(), heard.mock.calls.length]).toEqual(["zh-CN", 0]);
    page.storage.refuseWrites(false);
    expect(setLocale("en")).toBe(true);
    expect([getLocale(), heard.mock.calls.length, page.storage.content["ostrel.locale"]]).toEqual(["en", 1, "en"]);
  });
});

describe("texts", () => {
  it("fills placeholders once, from own variables only", async () => {
    const { translate, translateDynamic } = await openPage();
    expect(translate("shell.attachments", { n: 3 })).toBe("3 个附件");
    expect(translateDynamic("shell.attachments")).toBe("{n} 个附件");
    expect(translateDynamic("shell.attachments", { count: 3 })).toBe("{n} 个附件");
    expect(translate("session.newInWorkspace", { name: "{name} $&" })).toBe("在 {name} $& 新建会话");
  });

  it("gives an empty text as it is, and an unknown key back", async () => {
    const { translate, translateDynamic, setLocale } = await openPage("en");
    expect(translate("ws.quota.remaining")).toBe("");
    for (const key of ["cloud.status.elsewhere", "constructor", "__proto__"]) expect(translateDynamic(key)).toBe(key);
    setLocale("zh-CN");
    expect(translateDynamic("cloud.status.elsewhere")).toBe("cloud.status.elsewhere");
  });

  it("shows a descriptor, and one inside it, in the language of the moment", async () => {
    const { makeMessageDescriptor, resolveMessage, setLocale } = await openPage();
    const message = makeMessageDescriptor("shell.viewNotSwitched", {
      reason: makeMessageDescriptor("conversation.notice.enterSession"),
    });
    expect(resolveMessage(message)).toContain("请先进入一个会话");
    setLocale("en");
    expect(resolveMessage(message)).toContain("Open a conversation first");
    expect(resolveMessage("session.new")).toBe("session.new");
  });

  it("knows finished Chinese texts as a whole, and notices by their key", async () => {
    const { translateNotice, translatePhrase, setLocale } = await openPage("en");
    expect(translatePhrase("发送失败")).toBe("Send failed");
    expect(translatePhrase("发送失败 ")).toBe("发送失败 ");
    expect(translatePhrase("请先进入一个会话")).toBe("请先进入一个会话");
    expect(translateNotice("请先进入一个会话")).toBe("Open a conversation first");
    expect(translateNotice("发送失败")).toBe("Send failed");
    setLocale("zh-CN");
    expect(translateNotice("发送失败")).toBe("发送失败");
  });

  it("compiles only with a known key and its variables", async () => {
    const { translate } = await openPage();
    type Translate = typeof translate;
    const check = (text: Translate) => {
      // @ts-expect-error an unknown key
      text("session.nwe");
      // @ts-expect-error the text needs a variable
      text("shell.attachments");
      // @ts-expect-error the variable has another name
      text("shell.attachments", { count: 1 });
      return text("session.new");
    };
    expectTypeOf(check).returns.toBeString();
  });
});
