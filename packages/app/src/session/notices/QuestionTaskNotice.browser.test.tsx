import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test } from "vitest";
import { page } from "vitest/browser";
import { createThreadWorld, DIRECTORY, prompt, SESSION, sessionRecord } from "../../../test/thread";
import type { NotificationRecord } from "./notificationRecords";
import { QuestionTaskNotice } from "./QuestionTaskNotice";

test("a notice of a question names the conversation that asks", async () => {
  const world = createThreadWorld({ entries: [prompt("Mend the gauge")] });
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
    world.dispose();
  });
  const notice: NotificationRecord = {
    id: "question",
    kind: "question",
    directory: DIRECTORY,
    sessionID: SESSION,
    summary: "需要回答的问题",
    createdAt: 1,
    read: false,
    persistent: false,
  };
  root.render(world.wrap(<QuestionTaskNotice notification={notice} onOpen={() => {}} onDismiss={() => {}} />));
  await expect.element(page.getByTestId("question-task-notice")).toHaveTextContent("Gauge readings");
  // Several that have just begun must be told apart, too.
  world.send("session.updated", { info: { ...sessionRecord(SESSION), title: "New session" } });
  await world.runtime.actions.hydrateSession(DIRECTORY, SESSION);
  await expect.element(page.getByTestId("question-task-notice")).toHaveTextContent("Mend the gauge");
});
