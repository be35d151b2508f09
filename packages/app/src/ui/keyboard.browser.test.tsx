import { createElement, type ReactNode, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import "./tokens.css";
import "./base.css";
import Layers from "../../gallery/pages/Layers";
import { Button } from "./Button";
import { Select, Switch } from "./Choice";
import { Dialog } from "./Dialog";
import { TextField } from "./Field";
import { keepFocus, leadIntoText, SETTLE_MS } from "./keptFocus";
import { Menu, MenuCheck, MenuItem } from "./Menu";
import { Splitter } from "./Splitter";
import { Tab, TabList } from "./Tabs";
import { RailTooltip, Tooltips } from "./Tooltip";
import { typedInto } from "./typing";
import { useCover } from "./writers";

let host: HTMLElement;
let root: Root;
let stopKeeping: () => void;

beforeEach(() => {
  stopKeeping = keepFocus();
  host = document.createElement("div");
  document.body.append(host);
  root = createRoot(host);
});

afterEach(() => {
  stopKeeping();
  root.unmount();
  host.remove();
});

async function show(view: ReactNode): Promise<void> {
  root.render(view);
  await expect.poll(() => host.childElementCount).toBeGreaterThan(0);
}

const find = (id: string): HTMLElement | null => document.querySelector(`[data-testid="${id}"]`);
const get = (id: string): HTMLElement => {
  const element = find(id);
  if (!element) throw new Error(`nothing with the test id ${id}`);
  return element;
};
const focused = (): string => {
  const element = document.activeElement;
  return element?.getAttribute("data-testid") ?? element?.getAttribute("aria-label") ?? element?.textContent ?? "";
};
const press = (keys: string): Promise<void> => userEvent.keyboard(keys);
const pressWhileComposing = (key: string): void => {
  document.activeElement?.dispatchEvent(
    new KeyboardEvent("keydown", { key, isComposing: true, bubbles: true, cancelable: true }),
  );
};

test("a menu takes the arrows, passes over disabled rows and gives the focus back before it acts", async () => {
  await show(<Layers />);
  get("menu-open").focus();
  await press("{Enter}");
  await expect.poll(focused).toBe("重命名");
  await press("{ArrowDown}");
  expect(focused()).toBe("删除");
  await press("{ArrowDown}");
  expect(focused()).toBe("重命名");
  await press("{End}");
  expect(focused()).toBe("删除");
  pressWhileComposing("ArrowUp");
  pressWhileComposing("Escape");
  expect(focused()).toBe("删除");
  await press("{Enter}");
  expect(focused()).toBe("menu-open");
  expect(get("last-action").textContent).toBe("delete");
  expect(document.querySelector('[role="menu"]')).toBeNull();
});

test("a row that can't be taken back asks once, whatever is held or pressed twice", async () => {
  const remove = vi.fn();
  // Only the test moves the clock, however slow the machine is.
  const start = performance.now();
  const clock = vi.spyOn(performance, "now").mockReturnValue(start);
  onTestFinished(() => void clock.mockRestore());
  await show(
    <Menu label="会话" onClose={() => {}}>
      <MenuItem>重命名</MenuItem>
      <MenuItem confirm="确定删除？" onSelect={remove}>
        删除
      </MenuItem>
    </Menu>,
  );
  await press("{End}{Enter}");
  expect(focused()).toBe("确定删除？");
  await press("{ArrowUp}{ArrowDown}");
  expect(focused()).toBe("删除");
  await press("{Enter>5/}{Enter}");
  expect(remove).not.toHaveBeenCalled();
  expect(focused()).toBe("确定删除？");
  await press("{ArrowUp}");
  const row = page.getByRole("menuitem").nth(1);
  await userEvent.dblClick(row);
  expect(remove).not.toHaveBeenCalled();
  await press("{ArrowUp}");
  const frame = window.frameElement?.getBoundingClientRect() ?? { x: 0, y: 0 };
  const { x, y } = row.element().getBoundingClientRect();
  const tap = async (dx: number) => {
    const touchPoints = [{ x: frame.x + x + dx, y: frame.y + y + 10 }];
    await cdp().send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints });
    await cdp().send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
  };
  // A finger rarely meets the same place again: then the browser tells of two single clicks.
  for (const [at, dx] of [
    [0, 40],
    [300, 10],
    [600, 40],
  ] as const) {
    clock.mockReturnValue(start + at);
    await tap(dx);
  }
  await expect.poll(() => row.element().textContent).toBe("确定删除？");
  expect(remove).not.toHaveBeenCalled();
  clock.mockReturnValue(start + 1_100);
  await tap(10);
  await expect.poll(() => remove.mock.calls.length).toBe(1);
});

test("Tab closes a menu and leads on from its button", async () => {
  await show(<Layers />);
  get("menu-open").focus();
  await press("{Enter}");
  await expect.poll(focused).toBe("重命名");
  await press("{Tab}");
  expect(document.querySelector('[role="menu"]')).toBeNull();
  expect(focused()).toBe("dialog-open");
});

test("Escape closes nested layers one by one, and each gives the focus back", async () => {
  await show(<Layers />);
  get("dialog-open").focus();
  await press("{Enter}");
  await expect.poll(focused).toBe("名称");
  // The menu inside the dialog first, then a dialog above it, then the dialog itself.
  await press("{Tab}");
  expect(focused()).toBe("menu-open");
  await press("{Enter}");
  await expect.poll(focused).toBe("重命名");
  await press("{Escape}");
  expect(focused()).toBe("menu-open");
  await press("{Tab}");
  expect(focused()).toBe("dialog-inner-open");
  await press("{Enter}");
  await expect.poll(focused).toBe("取消");
  await press("{Tab}");
  expect(focused()).toBe("取消");
  await press("{Escape}");
  expect(find("dialog-inner")).toBeNull();
  expect(focused()).toBe("dialog-inner-open");
  pressWhileComposing("Escape");
  expect(find("dialog")).not.toBeNull();
  await press("{Escape}");
  expect(find("dialog")).toBeNull();
  expect(focused()).toBe("dialog-open");
});

test("Escape closes what can be seen, not a question in a tab that isn't on show", async () => {
  const close = vi.fn();
  const keep = vi.fn();
  await show(
    <>
      <Menu label="seen" onClose={close}>
        <MenuItem>Rename</MenuItem>
      </Menu>
      <div hidden>
        <Menu label="unseen" onClose={keep}>
          <MenuItem>Discard</MenuItem>
        </Menu>
      </div>
    </>,
  );
  await press("{Escape}");
  expect([close.mock.calls.length, keep.mock.calls.length]).toEqual([1, 0]);
});

test("Escape closes an open list, and only then the dialog around it", async () => {
  const close = vi.fn();
  const options = ["white", "cream"].map((value) => ({ value, label: value }));
  await show(
    <main>
      <Dialog title="设置" onClose={close}>
        <Select label="主题" value="white" options={options} onChange={() => {}} />
      </Dialog>
    </main>,
  );
  const list = page.getByRole("combobox");
  await userEvent.click(list);
  await expect.poll(() => list.element().matches(":open")).toBe(true);
  await press("{Escape}");
  await expect.poll(() => list.element().matches(":open")).toBe(false);
  expect(close).not.toHaveBeenCalled();
  await press("{Escape}");
  expect(close).toHaveBeenCalledOnce();
});

test("Tab never leaves a dialog; a press that started inside doesn't close it", async () => {
  await show(<Layers />);
  get("dialog-open").focus();
  await press("{Enter}");
  await expect.poll(focused).toBe("名称");
  const seen = new Set<string>();
  for (let step = 0; step < 6; step += 1) {
    await press("{Tab}");
    expect(get("dialog").contains(document.activeElement)).toBe(true);
    seen.add(focused());
  }
  expect(seen.size).toBe(5);
  const ground = get("dialog").parentElement;
  get("dialog").dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  ground?.dispatchEvent(new MouseEvent("click", { bubbles: true }));
  expect(find("dialog")).not.toBeNull();
  ground?.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  ground?.dispatchEvent(new MouseEvent("click", { bubbles: true }));
  await expect.poll(() => find("dialog")).toBeNull();
});

test("a list box moves its marked row while the focus stays in the field", async () => {
  await show(<Layers />);
  get("popover-open").focus();
  await press("{Enter}");
  await expect.poll(focused).toBe("筛选模型");
  const marked = (): string | undefined => {
    const id = document.activeElement?.getAttribute("aria-activedescendant");
    return id ? (document.getElementById(id)?.textContent ?? undefined) : undefined;
  };
  expect(marked()).toBe("lyra-2");
  await press("{ArrowDown}{ArrowDown}");
  expect(marked()).toBe("vega-1");
  await press("mini");
  expect(marked()).toBe("lyra-2-mini");
  await press("{Escape}");
  expect(find("popover")).toBeNull();
  expect(focused()).toBe("popover-open");
});

function SomeTabs({ kind, onClose }: { kind: "dock" | "project"; onClose: () => void }) {
  const [value, setValue] = useState("b");
  return (
    <>
      <TabList label="tabs" kind={kind} value={value} onChange={setValue} data-value={value} data-testid="tabs">
        {["a", "b", "c"].map((name) => (
          <Tab key={name} value={name} onClose={onClose} closeLabel={`close ${name}`} data-testid={`tab-${name}`}>
            {name}
          </Tab>
        ))}
      </TabList>
      <button type="button">after</button>
    </>
  );
}

test("tabs of a panel are one stop of Tab and follow the arrows; project tabs are chosen", async () => {
  const onClose = vi.fn();
  const chosen = (): string | undefined => get("tabs").dataset["value"];
  await show(<SomeTabs key="dock" kind="dock" onClose={onClose} />);
  get("tab-b").focus();
  await press("{ArrowRight}");
  expect([focused(), chosen()]).toEqual(["tab-c", "c"]);
  await press("{ArrowRight}");
  expect([focused(), chosen()]).toEqual(["tab-a", "a"]);
  await press("{Delete}");
  expect(onClose).toHaveBeenCalledOnce();
  await press("{Tab}");
  expect(focused()).toBe("after");

  root.render(<SomeTabs key="project" kind="project" onClose={onClose} />);
  await expect.poll(chosen).toBe("b");
  get("tab-b").focus();
  await press("{Tab}");
  expect([focused(), chosen()]).toEqual(["tab-c", "b"]);
  await press(" ");
  expect(chosen()).toBe("c");
});

function Column() {
  const [width, setWidth] = useState(224);
  return (
    <div style={{ position: "relative", width, height: 100 }}>
      <Splitter
        label="width"
        value={width}
        min={200}
        max={260}
        onChange={setWidth}
        onReset={() => setWidth(224)}
        data-testid="splitter"
      />
    </div>
  );
}

test("a splitter is sized by keys within its limits and reset by Enter", async () => {
  await show(<Column />);
  const width = (): number => Number(get("splitter").ariaValueNow);
  get("splitter").focus();
  await press("{ArrowRight}");
  expect(width()).toBe(232);
  await press("{Shift>}{ArrowRight}{ArrowRight}{/Shift}");
  expect(width()).toBe(260);
  await press("{Home}");
  expect(width()).toBe(200);
  await press("{Enter}");
  expect(width()).toBe(224);
});

test("a press on a splitter takes the focus, but not from a terminal", async () => {
  await show(
    <>
      <div className="xterm">
        <textarea data-testid="terminal" />
      </div>
      <Column />
    </>,
  );
  await userEvent.click(get("splitter"));
  expect(focused()).toBe("splitter");
  get("terminal").focus();
  await userEvent.click(get("splitter"));
  await press("ls");
  expect(get("terminal")).toHaveProperty("value", "ls");
});

function Rename() {
  const [isOpen, setIsOpen] = useState(false);
  const [name, setName] = useState("");
  const rail = useRef<HTMLElement>(null);
  return (
    <nav ref={rail}>
      <button type="button" data-testid="rename" data-rail-tooltip="Rename" onClick={() => setIsOpen(true)}>
        x
      </button>
      <RailTooltip railRef={rail} collapsed />
      {isOpen && (
        <Dialog title="Rename" closeLabel="close" onClose={() => setIsOpen(false)}>
          <TextField
            autoFocus
            label="name"
            data-testid="name"
            value={name}
            error={name.includes("/") && "No slash"}
            onChange={(event) => setName(event.currentTarget.value)}
          />
        </Dialog>
      )}
    </nav>
  );
}

test("a field keeps the focus when its error comes, and a dialog with such a field gives the focus back", async () => {
  await show(<Rename />);
  get("rename").focus();
  await press("{Enter}");
  await expect.poll(focused).toBe("close");
  await press("{Tab}a/b");
  expect([focused(), get("name").getAttribute("value"), get("name").ariaInvalid]).toEqual(["name", "a/b", "true"]);
  await press("{Escape}");
  expect(focused()).toBe("rename");
});

test("undoing in a text area takes back more than a letter", async () => {
  const draw = (text: string) => show(<textarea value={text} onChange={({ target }) => draw(target.value)} />);
  await draw("");
  const field = host.querySelector("textarea");
  field?.focus();
  await userEvent.keyboard("words");
  expect(field?.value).toBe("words");
  await userEvent.keyboard("{Control>}z{/Control}");
  expect(field?.value).toBe("");
});

test("who leaves a text area in mid-word writes on behind the letters", async () => {
  await show(<textarea defaultValue="now" />);
  const field = host.querySelector("textarea");
  field?.setSelectionRange(0, 0);
  for (const caret of [0, 3]) {
    field?.focus();
    await cdp().send("Input.imeSetComposition", { text: "kan", selectionStart: caret, selectionEnd: caret });
    field?.blur();
    field?.focus();
    await userEvent.keyboard(", ");
  }
  expect(field?.value).toBe("kan, kan, now");
});

test("a tooltip comes for the pointer, but not when the mouse has closed a dialog", async () => {
  await show(<Rename />);
  await userEvent.hover(get("rename"));
  await expect.poll(() => find("sidebar-tooltip")?.textContent).toBe("Rename");
  await userEvent.click(get("rename"));
  await expect.poll(focused).toBe("close");
  await userEvent.click(get("name"));
  await userEvent.click(document.querySelector('[aria-label="close"]') ?? host);
  await expect.poll(focused).toBe("rename");
  expect(get("rename").getAttribute("aria-describedby")).toBeNull();
});

test("a button that changes under a resting pointer shows no tooltip: it would cover what has opened", async () => {
  await show(
    <>
      <button type="button" data-tip="Send" data-testid="send">
        x
      </button>
      <Tooltips />
      <p data-testid="text">Text</p>
    </>,
  );
  const button = get("send");
  const tooltip = () => document.querySelector('[role="tooltip"]');
  button.addEventListener("pointerup", ({ clientX, clientY }) => {
    // The event that the browser sends when the element below the pointer was replaced by another one.
    const relatedTarget = document.createElement("i");
    const event = new PointerEvent("pointerover", { bubbles: true, clientX, clientY, relatedTarget });
    button.addEventListener("click", () => button.dispatchEvent(event));
  });
  await userEvent.click(button);
  await new Promise((resolve) => setTimeout(resolve, 400));
  expect(tooltip()).toBeNull();
  await userEvent.hover(get("text"));
  await userEvent.hover(button);
  await expect.poll(tooltip).not.toBeNull();
});

test("a tooltip shows at once for the keyboard, describes its button, and goes with Escape", async () => {
  await show(
    <>
      <button type="button">before</button>
      <button type="button" data-tip="Workbench" data-tip-keys="Ctrl+J" title="native" data-testid="target">
        x
      </button>
      <Tooltips />
    </>,
  );
  const target = get("target");
  target.focus();
  await press("{Shift>}{Tab}{/Shift}{Tab}");
  await expect.poll(() => document.querySelector('[role="tooltip"]')?.textContent).toBe("WorkbenchCtrl+J");
  expect(target.title).toBe("");
  expect(target.getAttribute("aria-describedby")).toBe(document.querySelector('[role="tooltip"]')?.id);
  await press("{Escape}");
  await expect.poll(() => document.querySelector('[role="tooltip"]')).toBeNull();
  expect([target.title, target.getAttribute("aria-describedby")]).toEqual(["native", null]);
});

test("a wheel that turns up and down reaches the tabs that are out of view", async () => {
  await show(
    <TabList label="tabs" value="1" onChange={() => {}} style={{ width: 100, overflow: "auto" }} data-testid="tabs">
      {["1", "2", "3"].map((value) => (
        <Tab key={value} value={value} style={{ flex: "none", width: 90 }}>
          {value}
        </Tab>
      ))}
    </TabList>,
  );
  await userEvent.wheel(get("tabs"), { delta: { y: 50 } });
  await expect.poll(() => get("tabs").scrollLeft).toBe(50);
});

test("a tooltip goes when one writes or its button is scrolled, not when an answer beside it scrolls", async () => {
  await show(
    <>
      <p data-testid="answer">Text</p>
      <input data-testid="field" />
      <button type="button" data-tip="Send" data-testid="send">
        x
      </button>
      <Tooltips />
    </>,
  );
  get("field").focus();
  await userEvent.hover(get("send"));
  const isDescribed = () => get("send").hasAttribute("aria-describedby");
  await expect.poll(isDescribed).toBe(true);
  await press("a");
  expect(isDescribed()).toBe(false);
  await userEvent.hover(get("answer"));
  await userEvent.hover(get("send"));
  await expect.poll(isDescribed).toBe(true);
  get("answer").dispatchEvent(new Event("scroll"));
  expect(isDescribed()).toBe(true);
  host.dispatchEvent(new Event("scroll"));
  expect(isDescribed()).toBe(false);
});

test("the image viewer starts at its close button and closes by the ground around it", async () => {
  await show(<Layers />);
  get("image-open").focus();
  await press("{Enter}");
  const viewer = () => document.querySelector(".image-lightbox");
  await expect.poll(focused).toBe("关闭图片预览");
  viewer()
    ?.querySelector("img")
    ?.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
  expect(viewer()).not.toBeNull();
  await userEvent.click(document.documentElement, { position: { x: 2, y: 2 }, force: true });
  await expect.poll(viewer).toBeNull();
  expect(focused()).toBe("image-open");
});

function SavingDialog() {
  const [step, setStep] = useState<"writing" | "saving" | "refused" | "confirming">("writing");
  return (
    <Dialog title="Name" busy={step === "saving"} data-testid="saving" onClose={() => {}}>
      <input data-testid="name" disabled={step === "saving"} onKeyDown={() => setStep("saving")} />
      <button type="button" data-testid="refuse" onClick={() => setStep("refused")}>
        Refuse
      </button>
      {step === "refused" && (
        <button type="button" data-testid="dismiss" onClick={() => setStep("confirming")}>
          Dismiss
        </button>
      )}
    </Dialog>
  );
}

test("a dialog keeps the focus when its control is disabled for a while or goes away", async () => {
  flushSync(() => root.render(<SavingDialog />));
  // Before the dialog has placed the focus itself.
  get("name").focus();
  await press("a");
  await expect.poll(focused).toBe("saving");
  get("refuse").dispatchEvent(new MouseEvent("click", { bubbles: true }));
  await expect.poll(focused).toBe("name");
  get("dismiss").focus();
  await press("{Enter}");
  await expect.poll(focused).toBe("refuse");
});

function QuickForm({ onLeft }: { onLeft: () => void }) {
  const [isSaving, setSaving] = useState(false);
  const end = () => {
    onLeft();
    setSaving(false);
  };
  return (
    <main>
      <input data-testid="name" disabled={isSaving} onKeyDown={() => setSaving(true)} onBlur={end} />
    </main>
  );
}

test("a field that was disabled for less than a frame has the focus again", async () => {
  const left = vi.fn();
  await show(<QuickForm onLeft={left} />);
  get("name").focus();
  await press("a");
  await expect.poll(() => left.mock.calls.length).toBe(1);
  await expect.poll(focused).toBe("name");
});

function Changes({ onUndo }: { onUndo: () => void }) {
  const [files, setFiles] = useState(["a", "b", "c"]);
  const [isSaved, setSaved] = useState(false);
  return (
    <main>
      <section className="prompt">
        <button type="button">Allow once</button>
      </section>
      {files.map((file) => (
        <Button key={file} data-testid={file} onClick={() => setFiles(files.filter((other) => other !== file))}>
          {file}
        </Button>
      ))}
      <Button data-testid="save" disabled={isSaved} onClick={() => setSaved(true)}>
        Save
      </Button>
      <Button data-testid="undo" onClick={onUndo}>
        Undo
      </Button>
    </main>
  );
}

test("a button that goes away leaves the focus to the next one, where the key that pressed it does nothing", async () => {
  const undo = vi.fn();
  // Only the test moves the clock, however slow the machine is.
  let now = performance.now();
  vi.spyOn(performance, "now").mockImplementation(() => now);
  onTestFinished(() => void vi.restoreAllMocks());
  await show(<Changes onUndo={undo} />);
  get("b").focus();
  await press("{Enter>4/}");
  await expect.poll(focused).toBe("c");
  expect([find("b"), find("c")]).toEqual([null, get("c")]);
  await press("{Enter}");
  expect(find("c")).not.toBeNull();
  now += SETTLE_MS;
  await press("{Enter}");
  // A button that is only disabled keeps the focus.
  await expect.poll(focused).toBe("save");
  await press("{Tab}{Shift>}{Tab}{/Shift}{Enter}");
  await expect.poll(() => get("save").ariaDisabled).toBe("true");
  expect(focused()).toBe("save");
  get("a").focus();
  await press(" ");
  // Neither a card that asks nor a disabled button gets the focus.
  await expect.poll(focused).toBe("undo");
  await press(" ");
  expect(undo).not.toHaveBeenCalled();
  // After a press on the empty page nothing has the focus: the user has taken it away.
  await userEvent.click(document.documentElement, { position: { x: 2, y: 400 }, force: true });
  await new Promise((resolve) => requestAnimationFrame(resolve));
  expect(document.activeElement).toBe(document.body);
});

test.each([
  ["a field that goes away in mid-sentence leads to no button", "input", "Half a", null],
  ["a field that goes away after Enter leads to the next one", "input", "All{Enter}", "a"],
  ["a text that goes away while it is read leads to no button", "section", "{Home}", null],
])("%s", async (_title, tag, keys, next) => {
  const page = (isThere: boolean) => (
    <>
      {isThere && createElement(tag, { "data-testid": "words", tabIndex: 0 })}
      <Changes onUndo={() => {}} />
    </>
  );
  await show(<main>{page(true)}</main>);
  get("words").focus();
  await press(keys);
  await show(<main>{page(false)}</main>);
  await new Promise((resolve) => setTimeout(resolve, SETTLE_MS));
  expect(document.activeElement?.getAttribute("data-testid")).toBe(next);
});

test("a row that goes away once it is scrolled out of view leads nowhere, though those above it go first", async () => {
  const list = (rows: readonly string[]) => (
    <main>
      <div data-testid="list" style={{ height: 100, overflow: "auto" }}>
        {rows.map((row) => (
          <button key={row} type="button" data-testid={row} style={{ display: "block", height: 100 }}>
            {row}
          </button>
        ))}
      </div>
      <textarea data-testid="words" />
    </main>
  );
  await show(list(["a", "b", "c", "d"]));
  get("d").focus();
  await press("{Home}");
  get("list").scrollTop = 0;
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
  await show(list(["a"]));
  await new Promise((resolve) => setTimeout(resolve, SETTLE_MS));
  expect(document.activeElement).toBe(document.body);
});

test("a list that is hidden leaves the focus to what is still there", async () => {
  const page = (isHidden: boolean) => (
    <main>
      <div hidden={isHidden}>
        <button type="button" data-testid="row" />
      </div>
      <button type="button" data-testid="next" />
    </main>
  );
  await show(page(false));
  get("row").focus();
  await press("{Enter}");
  await show(page(true));
  await expect.poll(focused).toBe("next");
});

test("a text that is opened by a click gets the keys that scroll, but neither words nor those of a question", async () => {
  await show(
    <div className="context-panel">
      <textarea data-testid="composer-input" />
      <button type="button" data-testid="row">
        Row
      </button>
      <pre data-testid="text" tabIndex={-1} style={{ height: 80, overflow: "auto" }}>
        {"Line\n".repeat(100)}
      </pre>
      <div className="prompt" data-testid="question" tabIndex={-1} />
    </div>,
  );
  await userEvent.click(get("row"));
  get("row").hidden = true;
  leadIntoText(get("text"));
  expect(focused()).toBe("text");
  get("question").focus();
  leadIntoText(get("text"));
  expect(focused()).toBe("question");
  get("row").hidden = false;
  await userEvent.click(get("composer-input"));
  await userEvent.click(get("row"));
  leadIntoText(get("text"));
  expect(focused()).toBe("composer-input");
});

test("a click never takes the focus from a begun sentence, nor does a removed button pass it on", async () => {
  await show(
    <>
      <textarea data-testid="words" />
      <button type="button" disabled data-testid="off">
        Off
      </button>
      <Changes onUndo={() => {}} />
    </>,
  );
  await userEvent.click(get("words"));
  await userEvent.click(get("off"), { force: true });
  await userEvent.click(get("a"));
  await expect.poll(() => find("a")).toBeNull();
  await press("on");
  expect(get("words")).toHaveProperty("value", "on");
  get("words").blur();
  await userEvent.click(get("b"));
  await expect.poll(() => find("b")).toBeNull();
  await new Promise((resolve) => setTimeout(resolve, SETTLE_MS));
  await press("{Enter}");
  expect([find("c"), document.activeElement]).toEqual([get("c"), document.body]);
});

test("Enter is for the button that was clicked, not for the one that Tab had led to", async () => {
  await show(
    <>
      <textarea data-testid="words" />
      <button type="button" data-testid="send">
        Send
      </button>
      <button type="button" data-testid="row">
        Row
      </button>
    </>,
  );
  await userEvent.click(get("words"));
  await press("Half{Tab}");
  expect(focused()).toBe("send");
  await userEvent.click(get("row"));
  expect(focused()).toBe("row");
});

test("words go on in their field after a press on a link, a tab or something draggable", async () => {
  await show(
    <>
      <textarea data-testid="words" />
      <a href="#there" data-testid="link">
        Tide tables
      </a>
      <span role="button" tabIndex={0} data-testid="path">
        tides.txt
      </span>
      <button type="button" draggable data-testid="file">
        File
      </button>
      <div role="tab" tabIndex={0} draggable data-testid="tab">
        Tab
      </div>
      <p data-testid="text">Ebb</p>
    </>,
  );
  const words = get("words") as HTMLTextAreaElement;
  const presses: [string, () => Promise<void>][] = [
    ["link", () => userEvent.click(get("link"))],
    ["path", () => userEvent.click(get("path"))],
    ["file", () => userEvent.click(get("file"))],
    ["menu", () => userEvent.click(get("tab"), { button: "right" })],
    ["drag", () => userEvent.dragAndDrop(get("tab"), get("file"))],
    ["tab", () => userEvent.click(get("tab"))],
  ];
  for (const [name, act] of presses) {
    await userEvent.click(words);
    await act();
    // Nobody begins a sentence with a blank: it is for what was clicked.
    await press(` ${name}`);
    expect(words.value).toBe(name);
    await userEvent.clear(words);
  }
  await userEvent.click(words);
  await userEvent.click(get("text"));
  // The user has gone on by keys: the focus stays where they have led it.
  await press("{Shift>}{Tab}{Tab}{/Shift}{Enter}");
  expect(document.activeElement).not.toBe(words);
});

test.each([
  [["text"], " on", "Half on"],
  [["tab"], " on", "Half on"],
  [["address", "page", "text"], " on", "Half on"],
  [["address", "ebb", "page", "ebb", "terminal", "ebb", "text"], " on", "Half on"],
  [["tab"], "{ArrowDown} on", "Halfon"],
  [[], "{Tab} on", "Halfon"],
  [["address"], " on", "Half"],
  [["page"], " on", "Half"],
  [["opening"], " on", "Half"],
  [["field", "text"], " on", "Half"],
])("after clicks and words at %j, %j makes %j of a begun sentence", async (places, keys, result) => {
  await show(
    <>
      <textarea data-testid="words" defaultValue="Half" />
      <p data-testid="text">Ebb</p>
      <div role="tab" tabIndex={0} data-testid="tab">
        Tab
      </div>
      <input inputMode="url" data-testid="address" />
      <input data-testid="field" />
      <div className="xterm">
        <textarea data-testid="terminal" />
      </div>
      {createElement("shell-guest", { tabIndex: 0, "data-testid": "page" }, "A page of the built-in browser")}
      <div className="context-panel" tabIndex={-1} data-testid="opening">
        A terminal is opening here
      </div>
    </>,
  );
  await userEvent.click(get("words"));
  await press("{End}");
  for (const place of places) await (place === "ebb" ? press(place) : userEvent.click(get(place)));
  await press(keys);
  expect(get("words")).toHaveProperty("value", result);
});

test("the middle button takes the focus from a field: it would paste there", async () => {
  await show(
    <>
      <textarea data-testid="words" defaultValue="Half" />
      <button type="button" data-testid="row">
        Row
      </button>
    </>,
  );
  await userEvent.click(get("words"));
  await userEvent.click(get("row"), { button: "middle" });
  expect(focused()).toBe("row");
});

test("a password goes into its field, also after clicks in the conversation before its first letter", async () => {
  await show(
    <div data-testid="thread-view">
      <input type="password" data-testid="secret" />
      <button type="button" data-testid="row">
        Row
      </button>
      <p data-testid="text">Ebb</p>
    </div>,
  );
  for (const place of ["row", "text"]) {
    get("secret").focus();
    await userEvent.click(get(place));
    await press("ebb");
    expect(get("secret")).toHaveProperty("value", "ebb");
    await press("{Backspace}{Backspace}{Backspace}");
  }
});

test("a text that was clicked has the keys, all is selected of it alone, and no letter is lost", async () => {
  await show(
    <>
      <textarea data-testid="words" defaultValue="Half" />
      <input data-testid="field" />
      <div tabIndex={-1} data-testid="text" style={{ userSelect: "text", borderRight: "9px solid" }}>
        Ebb and flow
      </div>
      <p style={{ userSelect: "text" }}>Slack</p>
      <div data-testid="context-aside">
        <button type="button" role="tab" data-testid="tab" style={{ userSelect: "none" }}>
          Files
        </button>
        <p data-testid="name" style={{ userSelect: "none" }}>
          tides.txt
        </p>
        <p style={{ userSelect: "text" }}>High at noon</p>
      </div>
    </>,
  );
  await userEvent.click(get("words"));
  // The edge stands for a scrollbar, which the test's browser hides.
  await userEvent.click(get("text"), { position: { x: get("text").offsetWidth - 4, y: 4 } });
  expect(focused()).toBe("words");
  await userEvent.click(get("text"));
  await press("{PageUp}{ArrowDown}");
  expect(focused()).toBe("text");
  // Ctrl+V on a Russian keyboard
  document.activeElement?.dispatchEvent(
    new KeyboardEvent("keydown", { key: "м", code: "KeyV", ctrlKey: true, bubbles: true }),
  );
  expect(focused()).toBe("words");
  // What was selected in a field is out of sight by then: the next letter doesn't replace it.
  await press("{Control>}a{/Control}");
  await userEvent.click(get("text"));
  await press("s");
  for (const [id, text] of [
    ["text", "Ebb and flow"],
    ["name", "High at noon"],
    ["tab", "High at noon"],
  ] as const) {
    await userEvent.click(get(id));
    await press("{Control>}a{/Control}");
    expect(String(getSelection()).trim()).toBe(text);
  }
  // The empty field that was clicked last gets the words, not one further back.
  await userEvent.click(get("field"));
  for (let times = 0; times < 2; times += 1) await userEvent.dblClick(get("text"), { position: { x: 10, y: 8 } });
  await press("on");
  expect([get("field"), get("words")].map((field) => (field as HTMLInputElement).value)).toEqual(["on", "Halfs"]);
});

test("after a click on a text a button in the conversation has the focus: Enter answers no waiting card", async () => {
  await show(
    <section data-testid="thread-view">
      <p tabIndex={-1} data-testid="text">
        That is done.
      </p>
      <button type="button" data-testid="copy">
        Copy
      </button>
      <textarea data-testid="composer-input" />
    </section>,
  );
  for (const [id, owner] of [
    ["composer-input", "composer-input"],
    ["copy", "composer-input"],
    ["text", "text"],
    ["copy", "copy"],
  ] as const) {
    await userEvent.click(get(id));
    expect(focused()).toBe(owner);
  }
});

function Commit() {
  const [text, setText] = useState("");
  const onKeyDown = ({ key }: { key: string }) => key === "Enter" && setText("");
  return (
    <input data-testid="message" value={text} onChange={(event) => setText(event.target.value)} onKeyDown={onKeyDown} />
  );
}

test.each(["answer", "copy", "file", "diff"])(
  "after a commit a click on the %s leaves the message: the next words are for the agent",
  async (id) => {
    await show(
      <>
        <section data-testid="thread-view">
          <p data-testid="answer">That is done.</p>
          <button type="button" data-testid="copy">
            Copy
          </button>
          <a href="#there" data-testid="file">
            tides.txt
          </a>
        </section>
        <p tabIndex={-1} data-testid="diff">
          One line
        </p>
        <Commit />
      </>,
    );
    await userEvent.click(get("message"));
    await press("Fix typo{Enter}");
    await userEvent.click(get(id));
    await press("on");
    expect(get("message")).toHaveProperty("value", "");
  },
);

test("a field that goes away while a word is composed in it ends the typing", async () => {
  const field = document.createElement("input");
  host.append(field);
  field.dispatchEvent(new InputEvent("beforeinput", { bubbles: true, isComposing: true }));
  await new Promise((resolve) => setTimeout(resolve, 1_100));
  expect(typedInto()).toBe(field);
  field.remove();
  expect(typedInto()).toBeUndefined();
});

test("on macOS, Escape gives up the word being composed in a search field, not the others", async () => {
  const field = document.createElement("input");
  field.type = "search";
  field.value = "涨潮";
  host.append(field);
  field.focus();
  const key = { type: "rawKeyDown", key: "Escape", code: "Escape", windowsVirtualKeyCode: 229 } as const;
  await cdp().send("Input.dispatchKeyEvent", key);
  expect(field.value).toBe("涨潮");
});

function Writer({ onChoose }: { onChoose: () => void }) {
  const trigger = useRef<HTMLButtonElement>(null);
  const [opened, setOpened] = useState<"menu" | "dialog">();
  const [isLoud, setLoud] = useState(false);
  const close = () => setOpened(undefined);
  return (
    <>
      <textarea data-testid="words" defaultValue="Half a" />
      <button ref={trigger} type="button" data-testid="menu" onClick={() => setOpened(opened ? undefined : "menu")}>
        Menu
      </button>
      <button type="button" data-testid="ask" onClick={() => setOpened("dialog")}>
        Ask
      </button>
      {opened === "menu" && (
        <Menu label="menu" triggerRef={trigger} onClose={close}>
          <MenuItem keys="S" onSelect={onChoose}>
            Send
          </MenuItem>
          <MenuItem data-testid="delete" confirm="Really?" onSelect={onChoose}>
            Delete
          </MenuItem>
          <label htmlFor="loud" data-testid="loud-label">
            Loud
          </label>
          <Switch id="loud" data-testid="loud" checked={isLoud} onChange={setLoud} />
        </Menu>
      )}
      {opened === "dialog" && (
        <Dialog title="Sure?" data-testid="dialog" onClose={close}>
          <button type="button" onClick={onChoose}>
            Yes
          </button>
        </Dialog>
      )}
    </>
  );
}

test("a menu or dialog that interrupts a sentence takes none of its keys, and returns the focus", async () => {
  const choose = vi.fn();
  await show(<Writer onChoose={choose} />);
  const words = () => (get("words") as HTMLTextAreaElement).value;
  await userEvent.click(get("words"));
  await press("{End}");
  await userEvent.click(get("menu"));
  await expect.poll(focused).toBe("menu");
  await userEvent.click(get("menu"));
  await expect.poll(focused).toBe("words");
  await userEvent.click(get("menu"));
  await expect.poll(focused).toBe("menu");
  await press(" sen");
  await userEvent.click(get("menu"));
  // The window has shortcuts on digits, which must not get this one.
  const onWindowKey = vi.fn();
  window.addEventListener("keydown", onWindowKey, { once: true });
  await press("2");
  expect(onWindowKey).not.toHaveBeenCalled();
  await press("{Backspace}");
  expect([words(), choose.mock.calls]).toEqual(["Half a sen", []]);
  // Nor does the space bar open the menu again when nobody was writing.
  get("words").blur();
  for (let click = 0; click < 2; click += 1) await userEvent.click(get("menu"));
  await press(" s");
  expect([find("delete"), choose.mock.calls]).toEqual([null, []]);
  await userEvent.click(get("words"));
  await userEvent.click(get("menu"));
  await userEvent.click(get("delete"));
  await expect.poll(() => get("delete").textContent).toBe("Really?");
  await press(" ");
  expect([words(), choose.mock.calls]).toEqual(["Half a sen ", []]);
  await press("{Backspace}");
  await userEvent.click(get("menu"));
  await userEvent.click(get("loud-label"));
  await press(" {Backspace}");
  await userEvent.click(get("menu"));
  expect([words(), get("loud").ariaChecked]).toEqual(["Half a sen", "true"]);
  await press("{ArrowDown}{Enter}tence");
  expect([words(), choose.mock.calls.length]).toEqual(["Half a sentence", 1]);
  await userEvent.click(get("ask"));
  await expect.poll(focused).toBe("dialog");
  await press(" x{Enter}{Escape}.");
  expect([words(), choose.mock.calls.length]).toEqual(["Half a sentence.", 1]);
});

test.each(["menu", "ask"])(
  "Escape leads from what the %s button has opened back to the text that was clicked",
  async (id) => {
    await show(
      <>
        <Writer onChoose={() => {}} />
        <p tabIndex={-1} data-testid="text">
          Ebb
        </p>
      </>,
    );
    const isOpen = () => document.activeElement?.closest("[role='menu'],[role='dialog']") !== null;
    await userEvent.click(get("words"));
    await press("{End}");
    await userEvent.click(get("text"));
    await userEvent.click(get(id));
    await expect.poll(isOpen).toBe(true);
    await press("{Escape}");
    await expect.poll(focused).toBe("text");
    await press("{Enter} sen");
    if (id === "menu") {
      await userEvent.click(get("text"));
      await userEvent.click(get(id));
      await expect.poll(isOpen).toBe(true);
    }
    await press("tence");
    expect(get("words")).toHaveProperty("value", "Half a sentence");
    // After a click on nothing the button has the keys.
    await userEvent.click(document.documentElement, { position: { x: 2, y: 400 }, force: true });
    await userEvent.click(get(id));
    await expect.poll(isOpen).toBe(true);
    await press("{Escape}");
    await expect.poll(focused).toBe(id);
  },
);

function Preview({ isExpanded }: { isExpanded: boolean }) {
  const cover = useRef<HTMLElement>(null);
  useCover(isExpanded, cover);
  return (
    <aside ref={cover} tabIndex={-1} data-testid="preview">
      <p>Preview</p>
      <input inputMode="url" data-testid="address" />
    </aside>
  );
}

test.each([
  ["closed", "preview", "words"],
  ["small again", "preview", "words"],
  ["small again", "address", "address"],
])("a view over a begun sentence has the keys until it is %s; focus goes from %s to %s", async (end, from, to) => {
  const view = (step: string) => (
    <>
      <textarea data-testid="words" defaultValue="Half" />
      {step !== "closed" && <Preview isExpanded={step === "expanded"} />}
    </>
  );
  await show(view("small"));
  await userEvent.click(get("words"));
  await show(view("expanded"));
  await expect.poll(focused).toBe("preview");
  if (from !== "preview") await userEvent.click(get(from));
  await press("{Enter} ");
  expect(get("words")).toHaveProperty("value", "Half");
  await show(view(end));
  await press("{Shift}");
  expect(focused()).toBe(to);
});

function Start() {
  const [step, setStep] = useState<"empty" | "asking" | "open">("empty");
  const place = { position: "absolute", left: 200, top: 200 } as const;
  return (
    <>
      {step === "open" ? (
        <main key="open">
          <button type="button">Switch view</button>
          <button type="button" data-testid="project" style={place}>
            Project
          </button>
        </main>
      ) : (
        <main key="empty">
          <button type="button" data-testid="first" style={place} onClick={() => setStep("asking")}>
            First project
          </button>
        </main>
      )}
      {step === "asking" && (
        <Dialog title="Folder" hideClose onClose={() => {}}>
          <button type="button" onClick={() => setStep("open")}>
            Open
          </button>
        </Dialog>
      )}
    </>
  );
}

test("when a dialog and what has opened it go together, what stands in its place has the focus", async () => {
  await show(<Start />);
  get("first").focus();
  // The test before may have moved the focus to this button, which then ignores Enter for a moment. Shift ends that.
  await press("{Shift}");
  await press("{Enter}");
  await expect.poll(focused).toBe("Open");
  await press("{Enter}");
  await expect.poll(focused).toBe("project");
});

function Questions({ onDelete, onDiscard }: { onDelete: () => void; onDiscard: () => void }) {
  const [isAsking, setAsking] = useState(false);
  return (
    <>
      <Menu label="menu" onClose={() => {}}>
        <MenuItem>Rename</MenuItem>
        <MenuItem keys="D" confirm="Really?" onSelect={onDelete}>
          Delete
        </MenuItem>
      </Menu>
      {isAsking ? (
        <Button autoFocus onClick={onDiscard}>
          Confirm
        </Button>
      ) : (
        <Button data-testid="discard" onClick={() => setAsking(true)}>
          Discard
        </Button>
      )}
    </>
  );
}

test("words typed into a menu delete nothing, and a held key answers no question", async () => {
  const deleted = vi.fn();
  const discarded = vi.fn();
  await show(<Questions onDelete={deleted} onDiscard={discarded} />);
  // Only the test moves the clock, however slow the machine is.
  const start = performance.now();
  const clock = vi.spyOn(performance, "now").mockReturnValue(start);
  onTestFinished(() => void vi.restoreAllMocks());
  await press("add a word{Enter}{Enter}and another{Enter}");
  expect(deleted).not.toHaveBeenCalled();
  clock.mockReturnValue(start + 1_000);
  await press(" d{Enter}");
  expect(focused()).toBe("menu");
  clock.mockReturnValue(start + 2_000);
  await press("d{Enter}");
  await expect.poll(focused).toContain("Really?");
  clock.mockReturnValue(start + 3_000);
  await press("{Enter}");
  clock.mockRestore();
  expect(deleted).toHaveBeenCalledOnce();

  get("discard").focus();
  await press("{Enter>3/}");
  expect(focused()).toBe("Confirm");
  expect(discarded).not.toHaveBeenCalled();
  await press("{Enter}");
  expect(discarded).toHaveBeenCalledOnce();
});

test("rows are ticked one after the other with the space bar", async () => {
  const ticked = vi.fn();
  await show(
    <Menu label="menu" onClose={() => {}}>
      {["a.log", "b.log"].map((name) => (
        <MenuCheck key={name} checked={false} onChange={() => ticked(name)}>
          {name}
        </MenuCheck>
      ))}
    </Menu>,
  );
  await press(" {ArrowDown} ");
  expect(ticked.mock.calls).toEqual([["a.log"], ["b.log"]]);
});

test("the double click that opens a dialog doesn't close it again", async () => {
  await show(<Rename />);
  await userEvent.dblClick(get("rename"));
  await expect.poll(focused).toBe("close");
  const ground = document.querySelector(".backdrop");
  expect(ground).not.toBeNull();
  await userEvent.click(ground ?? host, { position: { x: 2, y: 2 } });
  await expect.poll(focused).toBe("rename");
});
