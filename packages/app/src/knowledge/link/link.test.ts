import { expect, test } from "vitest";
import { pageRuntime } from "../../../gallery/pageRuntime";
import { settle } from "../../../test/clock";
import { HANDBOOK, knowledgeHost, METHODS, PROFILE } from "../../../test/knowledgeHost";
import { answerMessage, partsIn, toolPart, userMessage } from "../../../test/records";
import { setCurrentWorkspace } from "../../runtime/workspace/currentWorkspace";
import { getWorkspaceKnowledgeBinding } from "../../state/knowledgeLink";
import { sendQueue } from "../../state/sendQueue";
import { createKnowledgePicker } from "./picker";
import { isKnowledgePublicationRecoverable, knowledgePublicationLabel, readPublicationRecord } from "./publication";
import { createPublicationCheck } from "./publicationCheck";
import { findKnowledgePublishOutcome } from "./publishOutcome";
import { createWorkspaceDefault } from "./workspaceDefault";

type Host = ReturnType<typeof knowledgeHost>;
const directory = "/w";
const sessionID = "ses_1";

function setUpPicker() {
  const host = knowledgeHost();
  setCurrentWorkspace(directory, false);
  const runtime = pageRuntime({
    fill: (store) => {
      store.ensureInstance(directory).messages[sessionID] = [userMessage("msg_u", 1)];
    },
  });
  return { host, picker: createKnowledgePicker({ runtime, directory, sessionID }) };
}

test.each<[string, typeof HANDBOOK, (host: Host) => unknown, boolean | string | undefined]>([
  ["a project to write in", HANDBOOK, () => {}, true],
  ["a project to read", METHODS, () => {}, false],
  ["another account", HANDBOOK, ({ account }) => account.accountVersion++, "知识库账号已变化，请重新打开"],
  [
    "a lost permission",
    HANDBOOK,
    ({ projects }) => projects.fill({ ...HANDBOOK, role: "reader" }),
    "项目发布权限已变化，请重新加载项目",
  ],
  ["a full disk", HANDBOOK, ({ page }) => page.storage.refuseWrites(), "项目关联未能保存，请重试"],
  ["another workspace", HANDBOOK, () => setCurrentWorkspace("/else", false), undefined],
])("linking a workspace: %s", async (_, project, meanwhile, maintainsOrError) => {
  const { host, picker } = setUpPicker();
  picker.open({ directory });
  await settle();
  picker.choose(project);
  meanwhile(host);
  picker.save();
  await settle();
  expect(getWorkspaceKnowledgeBinding(directory)?.maintain ?? picker.getSnapshot().error).toBe(maintainsOrError);
});

test("the results of a turn are queued once", async () => {
  const { host, picker } = setUpPicker();
  host.answers["session-status"] = () => ({ version: 1, sessionID, mode: "off", generation: 3, binding: null });
  for (const error of [undefined, "对话状态已变化，请等当前任务完成后再试"]) {
    picker.open({ directory, saveTurn: { directory, sessionID, turnID: "msg_u" } });
    await settle();
    picker.choose(HANDBOOK);
    await settle();
    expect(picker.getSnapshot().error).toBe(error);
  }
  expect(sendQueue.getSnapshot()).toMatchObject([{ knowledge: { generation: 3, publishProjectId: HANDBOOK.id } }]);
});

test("a default project is replaced after a question, and an unclear answer blocks until the next read", async () => {
  const host = knowledgeHost();
  host.answers["workspace"] = () => ({ connection: "configured", projectId: METHODS.id });
  host.answers["workspace-connect"] = () => ({ ...PROFILE, connected: true, workspace: "/w", projectId: METHODS.id });
  const model = createWorkspaceDefault(directory);
  const choose = () => model.select(HANDBOOK.id);
  const { refresh, loadProjects, connect } = model;
  const connections: number[] = [];
  for (const step of [refresh, loadProjects, choose, connect, connect, connect, refresh, connect, connect]) {
    step();
    await settle();
    if (step === connect) connections.push(host.count("workspace-connect"));
  }
  expect(connections).toEqual([0, 1, 1, 1, 2]);
  expect(model.getSnapshot()).toMatchObject({ saved: false, uncertain: true });
});

test("a failed read takes back the question, and without a token no projects are asked for", async () => {
  const host = knowledgeHost();
  host.answers["workspace"] = () => ({ connection: "configured", projectId: METHODS.id });
  const model = createWorkspaceDefault(directory);
  for (const step of [model.refresh, model.loadProjects, () => model.select(HANDBOOK.id), model.connect]) {
    step();
    await settle();
  }
  expect(model.getSnapshot().confirming).toBe(true);
  host.answers["workspace"] = () => undefined;
  host.account.configuration = "none";
  model.refresh();
  await settle();
  expect(model.getSnapshot()).toMatchObject({ status: undefined, confirming: false });
  model.loadProjects();
  await settle();
  expect(model.getSnapshot().error).toBe("请先在 Knowledge Nexil 设置中保存并验证个人令牌。");
  expect(host.count("project-list")).toBe(1);
});

test.each([
  [{ status: "committed", verified: true }, "发布已核验", false],
  [{ status: "committed" }, "已提交，待读回核验", true],
  [{ journal: { status: "submitting" } }, "提交结果未知，先核验原请求", true],
  [{ journal: { status: "constructor" } }, "发布待恢复（constructor）", true],
  [{ status: "no-pending-publication", journal: {} }, "此目标没有待恢复的发布", false],
  [{ verified: true, deferred: {} }, "发布已核验，本地后续编辑待整合", false],
  [{ dirty: true, changes: [{}, {}] }, "本地有候选变更（2 处文件未发布），尚未发布", false],
  [{}, "尚未返回可核验的发布状态", false],
])("a publication %j", (value, label, isRecoverable) => {
  const record = readPublicationRecord(value) ?? {};
  expect([knowledgePublicationLabel(record), isKnowledgePublicationRecoverable(record)]).toEqual([
    label,
    isRecoverable,
  ]);
});

test("requests during a check lead to one more check, and another project's record is never shown", async () => {
  const host = knowledgeHost();
  const release = host.hold("publication-status");
  const target = { directory, projectId: HANDBOOK.id, endpoint: PROFILE.endpoint, actorID: "lin", accountVersion: 1 };
  const check = createPublicationCheck(target);
  check.refresh({ projectId: METHODS.id });
  expect(host.asked).toEqual([]);
  for (const detail of [{}, { directory }, {}, {}]) check.refresh(detail);
  release({ result: { projectId: METHODS.id, verified: true } });
  await settle();
  expect(host.asked).toHaveLength(2);
  expect(check.getSnapshot()).toEqual({ busy: false, error: "发布记录归属不匹配，已停止恢复" });
});

const PUBLISH = "orvane knowledge publish --project x";
test.each([
  [PUBLISH, {}, "verified"],
  [PUBLISH, { verified: false, status: "offline" }, "pending"],
  [PUBLISH, { revision: "short" }, undefined],
  [PUBLISH, { endpoint: "https://me:secret@nexil.invalid" }, undefined],
  [`${PUBLISH} || cat receipt.json`, {}, undefined],
  [`echo ${PUBLISH}`, {}, undefined],
])("the receipt of `%s` with %j", (command, fields, status) => {
  const receipt = {
    projectId: HANDBOOK.id,
    endpoint: PROFILE.endpoint,
    actorId: "lin",
    status: "committed",
    verified: true,
    revision: "a".repeat(40),
    changeId: "c",
    ...fields,
  };
  const call = toolPart("bash", { input: { command }, output: `${JSON.stringify(receipt)}\n<bash_metadata>x` });
  expect(findKnowledgePublishOutcome("msg_u", [answerMessage("msg_a", 2)], partsIn("msg_a", call))?.status).toBe(
    status,
  );
});
