import type { EngineStateEvent } from "@ostrel/protocol/bridge";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import "../../ui/tokens.css";
import "../../ui/base.css";
import { translate } from "../../i18n/translate";
import { keepFocus } from "../../ui/keptFocus";
import "./BtwWindow.css";
import { EngineUnavailableDialog } from "./EngineUnavailableDialog";
import { type SideCommand, useQuestionField } from "./questionField";
import { SideAnswers } from "./SideAnswers";
import { SideTools } from "./SideTools";
import type { SideQuestions } from "./sideQuestions";
import { WorkspacePathDialog } from "./WorkspacePathDialog";

function mount() {
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  onTestFinished(() => {
    root.unmount();
    host.remove();
  });
  return root;
}

function AskedByCommand({ command }: { readonly command: SideCommand }) {
  const { text } = useQuestionField("/", { work: "asking" } as unknown as SideQuestions, command, true);
  return <p>{text}</p>;
}

test("whatever an engine that has stopped does next, Enter does what helps", async () => {
  const root = mount();
  const [onRestartEngine, onReconnect, onClose] = [vi.fn(async () => true), vi.fn(), vi.fn()];
  const tell = (status: EngineStateEvent["status"]) =>
    root.render(<EngineUnavailableDialog state={{ status }} {...{ onRestartEngine, onReconnect, onClose }} />);
  const focused = () => document.activeElement?.getAttribute("data-testid");

  tell("restarting");
  await expect.poll(() => document.activeElement?.closest("[role=dialog]")).toBeTruthy();
  for (const restarts of [1, 2]) {
    tell("unavailable");
    await expect.poll(focused).toBe("engine-restart");
    await userEvent.keyboard("{Enter}");
    expect(onRestartEngine).toHaveBeenCalledTimes(restarts);
    tell("restarted");
    await expect.poll(focused).toBe("engine-reconnect");
  }
  await userEvent.keyboard("{Enter}");
  expect([onReconnect.mock.calls.length, onClose.mock.calls.length]).toEqual([1, 0]);
});

test("typing on in the field doesn't confirm that all questions are cleared", async () => {
  onTestFinished(keepFocus());
  const clear = vi.fn(async () => {});
  const questions = { entries: [{ id: "1" }], work: undefined, load: vi.fn(), clear } as unknown as SideQuestions;
  mount().render(
    <>
      <textarea />
      <SideTools questions={questions} onAnswered={() => {}} />
    </>,
  );
  const field = page.getByRole("textbox");
  await userEvent.click(field);
  await userEvent.keyboard("Half");
  await userEvent.click(page.getByRole("button", { name: translate("btw.clear") }));
  await userEvent.keyboard(" a question");
  await expect.element(field).toHaveValue("Half a question");
  expect(clear).not.toHaveBeenCalled();
});

test("a side question comes into view below earlier ones, and so does the beginning of its answer", async () => {
  const root = mount();
  const entry = (id: string) => ({ id, question: `Question ${id}`, answer: "A line of the answer.\n\n".repeat(20) });
  const show = (ids: string[], pending?: string) => {
    const questions = { entries: ids.map(entry), pending } as unknown as SideQuestions;
    root.render(
      <div style={{ display: "flex", flexDirection: "column", height: 200 }}>
        <SideAnswers questions={questions} directory="/" visible onAskAgain={() => {}} />
      </div>,
    );
  };
  const question = (id: string) => page.getByText(`Question ${id}`);
  show(["1", "2"], "Question 3");
  await expect.element(question("3")).toBeInViewport();
  show(["1", "2", "3"]);
  await expect.element(page.getByText("A line of the answer.").nth(41)).toBeInViewport();
  document.querySelector(".btw-history")?.scrollTo(0, 0);
  show(["1", "2", "3", "4"]);
  await expect.element(question("4")).toBeInTheDocument();
  await expect.element(question("1")).toBeInViewport();
  // In another conversation the earlier ones may come together with the answer.
  show([]);
  await expect.element(question("1")).not.toBeInTheDocument();
  show([], "Question 7");
  await expect.element(question("7")).toBeInViewport();
  show(["5", "6", "7"]);
  await expect.element(question("5")).toBeInTheDocument();
  await expect.element(question("7")).toBeInViewport();
});

test("side questions asked by command wait in the field while another one is being answered", async () => {
  const root = mount();
  const field = page.getByRole("paragraph");
  root.render(<AskedByCommand command={{ id: 1, question: "And why?" }} />);
  await expect.element(field).toHaveTextContent("And why?");
  root.render(<AskedByCommand command={{ id: 2, question: "Since when?" }} />);
  await expect.element(field).toHaveTextContent("And why? Since when?");
  // Another project is on show for a while.
  root.render(null);
  await expect.element(field).not.toBeInTheDocument();
  root.render(<AskedByCommand command={{ id: 0, question: "" }} />);
  await expect.element(field).toHaveTextContent("And why? Since when?");
});

test("a typed project folder may stand in quotes, as Windows copies paths, and must be a whole path", async () => {
  const onOpen = vi.fn(async () => true);
  mount().render(<WorkspacePathDialog returnFocus={null} onClose={() => {}} onOpen={onOpen} />);
  const field = page.getByRole("textbox");
  await userEvent.fill(field, "tidewatch");
  await userEvent.keyboard("{Enter}");
  await expect.element(field).toHaveAttribute("aria-invalid", "true");
  expect(onOpen).not.toHaveBeenCalled();
  await userEvent.fill(field, ' "C:\\我的 项目\\" ');
  await userEvent.keyboard("{Enter}");
  await expect.poll(() => onOpen.mock.calls).toEqual([["C:\\我的 项目"]]);
});
