import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { page } from "vitest/browser";
import { testCloud } from "../../../test/cloudService";
import { showWithCloud } from "../../../test/cloudView";
import { DIRECTORY, prompt, reply, SESSION } from "../../../test/thread";
// The views that load on demand are there already.
import "../../cloud/compose/CloudDispatchControl";
import "../../cloud/task/CloudSessionTasks";
import "../../cloud/task/CloudTaskPage";
import { useRuntime } from "../../runtime/provider/hooks";
import "../../transcript/view/ThreadView";
import { useLatest, useStoreValue } from "../../ui/hooks";
import { startCloudEvents } from "../navigation/cloudEvents";
import { createSessionNavigation } from "../navigation/sessionNavigation";
import { createShellContext } from "../navigation/shellContext";
import { createShellPage } from "../navigation/shellPage";
import { ConversationPane } from "./ConversationPane";

vi.mock("../../cloud/switch", () => ({ CLOUD_TASKS_ENABLED: true }));

const nothing = () => {};
let shell: ReturnType<typeof createShell> | undefined;
beforeEach(() => {
  shell = undefined;
});

function createShell(runtime: ReturnType<typeof useRuntime>) {
  const context = createShellContext({
    page: createShellPage(),
    directory: DIRECTORY,
    runtime,
    changes: { subscribe: () => nothing },
    changeDirectory: async () => true,
    cancelSwitch: nothing,
    bridge: undefined,
  });
  const navigation = createSessionNavigation(context);
  onTestFinished(startCloudEvents(context, navigation));
  return { context, navigation };
}

function Pane() {
  const runtime = useRuntime();
  shell ??= createShell(runtime);
  const { context, navigation } = shell;
  const { cloudPage } = useStoreValue(context.state);
  return (
    <ConversationPane
      directory={DIRECTORY}
      sessionID={SESSION}
      isAwaited={false}
      mode="code"
      creatingSession={false}
      startNumber={0}
      startConversation={navigation.startConversation}
      onDismiss={nothing}
      threadRef={useLatest(null)}
      cloudPage={cloudPage && { ...cloudPage, onBack: () => navigation.setView("work") }}
    />
  );
}

test("switched on, a task is reached from its card and from the list, and the conversation from the task", async () => {
  await page.viewport(1000, 900);
  const task = { id: "t1", title: "Smooth the gauges", status: "running", directory: DIRECTORY } as const;
  const cloud = testCloud({ tasks: [{ ...task, sessionID: SESSION }] });
  const question = prompt("Smooth them");
  await showWithCloud(cloud, <Pane />, { entries: [question, reply(question, ["Done"])] });
  const id = (name: string) => page.getByTestId(name);
  const card = id("cloud-session-task");
  await expect.element(card).toHaveTextContent("Smooth the gauges");
  // The answer's buttons hang below it, in the line of the status.
  const actions = document.querySelector(".assistant-answer-actions")?.getBoundingClientRect();
  expect(card.element().getBoundingClientRect().top).toBeGreaterThanOrEqual(actions?.bottom ?? Number.NaN);

  await id("cloud-task-open-ostrel").click();
  await expect.element(id("cloud-task-page")).toHaveTextContent("Smooth the gauges");
  await page.getByRole("button", { name: "返回对话" }).click();
  await expect.element(card).toBeInTheDocument();
  await id("composer-cloud-dispatch").click();
  await page.getByRole("menuitem", { name: "云端任务" }).click();
  await expect.element(id("cloud-task-list-page")).toHaveTextContent("Smooth the gauges");
});

test("a conversation that ends with many tasks doesn't seem to load for ever", async () => {
  await page.viewport(1000, 500);
  const tasks = Array.from({ length: 8 }, (_, index) => {
    return { id: `t${index}`, status: "running", directory: DIRECTORY, sessionID: SESSION } as const;
  });
  const question = prompt("Smooth them");
  const { show } = await showWithCloud(testCloud({ tasks }), <Pane />, {
    entries: [question, reply(question, ["Done"])],
  });
  const card = page.getByTestId("cloud-session-task").last();
  await expect.element(card).toBeInViewport();
  show(<Pane key="again" />);
  await expect.element(card).toBeInViewport();
  await expect.element(page.getByTestId("session-hydration-loading")).not.toBeInTheDocument();
});
