import { useRuntime } from "../../runtime/provider/hooks";
import { Button } from "../../ui/Button";
import { AskCard, ChoiceRow } from "../../ui/Card";
import { TextField } from "../../ui/Field";
import { createTaskDrafts, useTaskDraft } from "../model/drafts";
import { type CloudQuestion, type CloudTaskRecord, mergeCloudQuestionAnswers } from "../model/records";
import { useCloudServices } from "../model/services";
import type { TaskActions } from "./useTaskActions";

export interface QuestionFormProps {
  readonly task: CloudTaskRecord;
  readonly actions: TaskActions;
}

/** The questions that a cloud agent waits on. A new request starts with empty answers. */
export function QuestionForm({ task, actions }: QuestionFormProps) {
  const { question, status } = task;
  if (status !== "waiting-question" || !question || question.questions.length === 0) return null;
  return <OpenQuestion key={question.requestID} {...question} taskID={task.id} actions={actions} />;
}

interface OpenQuestionProps {
  readonly requestID: string;
  readonly questions: readonly CloudQuestion[];
  readonly taskID: string;
  readonly actions: TaskActions;
}

interface Answer {
  readonly selected: readonly string[];
  readonly draft: string;
}

const NO_ANSWER: Answer = { selected: [], draft: "" };
const NOTHING_GIVEN: Readonly<Record<number, Answer>> = {};
const answerDrafts = createTaskDrafts<typeof NOTHING_GIVEN>();

function OpenQuestion({ requestID, questions, taskID, actions }: OpenQuestionProps) {
  const { transport } = useRuntime();
  const { api } = useCloudServices();
  const [given, setGiven] = useTaskDraft(answerDrafts, `${taskID} ${requestID}`, NOTHING_GIVEN);
  const { directory, isBusy, running } = actions;
  const answerTo = (index: number) => given[index] ?? NO_ANSWER;
  const change = (index: number, answer: Answer) => setGiven({ ...given, [index]: answer });
  const answers = mergeCloudQuestionAnswers(
    questions,
    questions.map((_, index) => answerTo(index).selected),
    questions.map((_, index) => answerTo(index).draft),
  );
  const isIncomplete = answers.some((labels) => labels.length === 0);
  const isSending = running === "answer";

  return (
    <AskCard
      state="asking"
      kind="需要你的回答"
      aria-label="云端需要你的回答"
      data-testid="cloud-task-question"
      actions={
        <Button
          tone="primary"
          data-testid="cloud-task-submit-answers"
          disabled={isBusy || isIncomplete}
          onClick={() =>
            void actions.run("answer", () => api.answer(transport, directory, taskID, { requestID, answers }))
          }
        >
          {isSending ? "正在发送…" : "发送回答"}
        </Button>
      }
    >
      {questions.map((question, index) => {
        const answer = answerTo(index);
        const { header, multiple, options = [] } = question;
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: the questions of a request never move
          <fieldset key={index} className="cloud-question">
            <legend>{header || question.question}</legend>
            {header && <p>{question.question}</p>}
            <div className="choices">
              {options.map(({ label, description }) => {
                const isSelected = answer.selected.includes(label);
                const toggled = isSelected
                  ? answer.selected.filter((other) => other !== label)
                  : [...answer.selected, label];
                return (
                  <ChoiceRow
                    key={label}
                    pressed={isSelected}
                    disabled={isBusy}
                    title={description}
                    onClick={() =>
                      change(index, multiple ? { ...answer, selected: toggled } : { selected: [label], draft: "" })
                    }
                  >
                    <span>{label}</span>
                    {description && <small className="muted">{description}</small>}
                  </ChoiceRow>
                );
              })}
            </div>
            <TextField
              label={question.question}
              placeholder="补充回答"
              data-testid={`cloud-task-answer-${index}`}
              disabled={isBusy}
              value={answer.draft}
              onChange={({ currentTarget: { value } }) =>
                change(index, { selected: multiple ? answer.selected : [], draft: value })
              }
            />
          </fieldset>
        );
      })}
    </AskCard>
  );
}
