import {
  Archive,
  BookOpen,
  Check as CheckIcon,
  Ellipsis,
  FileDiff,
  PanelRight,
  Paperclip,
  Target,
  Trash2,
  Undo2,
  X,
} from "lucide-react";
import { type ReactNode, useState } from "react";
import { Badge, Initial } from "../../src/ui/Badge";
import { Button } from "../../src/ui/Button";
import { AskCard, Card, ChoiceRow } from "../../src/ui/Card";
import { Check, Range, Select, Switch } from "../../src/ui/Choice";
import { DiffCounts } from "../../src/ui/DiffCounts";
import { Disclosure } from "../../src/ui/Disclosure";
import { SearchField, TextField } from "../../src/ui/Field";
import { Row } from "../../src/ui/List";
import { MenuHead, MenuItem, MenuLine } from "../../src/ui/Menu";
import { Notice } from "../../src/ui/Notice";
import { Empty, Progress, Skeleton } from "../../src/ui/Progress";
import { Splitter } from "../../src/ui/Splitter";
import { type MarkState, StateMark } from "../../src/ui/StateMark";
import { Tab, TabList } from "../../src/ui/Tabs";
import { Toast } from "../../src/ui/Toast";
import { useSay } from "../useSay";
import "../../src/ui/Dialog.css";
import "./kit.css";

export const title = "Primitives and their states";

function Group({ name, children }: { name: string; children: ReactNode }) {
  return (
    <section>
      <h4>{name}</h4>
      {children}
    </section>
  );
}

function Buttons() {
  const say = useSay();
  return (
    <Group name={say("Button", "按钮")}>
      <p>
        <Button>{say("Plain", "普通")}</Button>
        <Button data-pose="hover">{say("Hover", "悬停")}</Button>
        <Button data-pose="focus focus-visible">{say("Focus", "焦点")}</Button>
        <Button pressed>{say("Pressed", "按下")}</Button>
        <Button disabled>{say("Disabled", "停用")}</Button>
        <Button busy>{say("Busy", "忙碌")}</Button>
      </p>
      <p>
        <Button tone="primary">
          {say("Primary", "主要")} <kbd>⏎</kbd>
        </Button>
        <Button tone="primary" data-pose="hover">
          {say("Hover", "悬停")}
        </Button>
        <Button tone="primary" disabledReason={say("Nothing has changed yet", "还没有更改")}>
          {say("Disabled", "停用")}
        </Button>
        <Button tone="danger">{say("Discard all", "全部放弃")}</Button>
        <Button tone="danger" data-pose="hover">
          {say("Hover", "悬停")}
        </Button>
        <Button tone="quiet">{say("Quiet", "安静")}</Button>
        <Button tone="quiet" icon aria-label={say("More", "更多")}>
          <Ellipsis className="i" />
        </Button>
        <Button
          tone="quiet"
          icon
          pressed
          aria-label={say("Workbench", "工作台")}
          tip={say("Workbench", "工作台")}
          tipKeys="Ctrl+J"
        >
          <PanelRight className="i" />
        </Button>
      </p>
    </Group>
  );
}

function Fields() {
  const say = useSay();
  const [size, setSize] = useState(14);
  const [theme, setTheme] = useState("white");
  const [on, setOn] = useState({ check: true, off: false, switch: true, second: false });
  return (
    <Group name={say("Field, choice", "输入与选择")}>
      <div className="kit-fields">
        <TextField label={say("Commit message", "提交说明")} placeholder={say("Commit message…", "提交说明…")} />
        <TextField label={say("Focus", "焦点")} defaultValue={say("Focus", "焦点")} data-pose="focus focus-visible" />
        <TextField
          label={say("Branch", "分支")}
          defaultValue={say("Invalid", "无效")}
          error={say("This branch exists already", "该分支已存在")}
        />
        <TextField label={say("Disabled", "停用")} defaultValue={say("Disabled", "停用")} disabled />
      </div>
      <p>
        <Check label={say("File", "文件")} checked={on.check} onChange={(check) => setOn({ ...on, check })} />
        <Check label={say("Other file", "其他文件")} checked={on.off} onChange={(off) => setOn({ ...on, off })} />
        <Switch
          label={say("Notices", "通知")}
          checked={on.switch}
          onChange={(next) => setOn({ ...on, switch: next })}
        />
        <Switch label={say("Sounds", "声音")} checked={on.second} onChange={(second) => setOn({ ...on, second })} />
        <Range
          label={say("Text size", "字号")}
          min={12}
          max={20}
          value={size}
          onChange={setSize}
          valueText={`${size} px`}
          style={{ width: 110 }}
        />
        <Select
          label={say("Theme", "主题")}
          value={theme}
          onChange={setTheme}
          style={{ width: "auto", minWidth: 130 }}
          options={[
            { value: "white", label: say("White", "纯白") },
            { value: "cream", label: say("Cream", "米色") },
            { value: "dark", label: say("Dark", "深色") },
          ]}
        />
        <Badge count={2} />
        <Badge count={120} />
        <Badge count={4} plain />
        <Initial name="tidewatch" hue={190} />
        <Initial name="harbor-map" hue={110} />
        <Initial name="野外笔记" hue={40} />
      </p>
    </Group>
  );
}

const MARKS: readonly [MarkState, string, string][] = [
  ["running", "Working", "进行中"],
  ["waiting", "Awaiting permission", "等待授权"],
  ["asking", "Awaiting answer", "等待回答"],
  ["queued", "Queued", "已排队"],
  ["paused", "Paused", "已暂停"],
  ["done", "Completed", "已完成"],
  ["error", "Failed", "失败"],
  ["idle", "Idle", "空闲"],
  ["unknown", "Unknown", "未知"],
];

function Marks() {
  const say = useSay();
  return (
    <Group name={say("State marks", "状态标记")}>
      <div className="kit-marks">
        {MARKS.map(([state, en, zh]) => (
          <span key={state}>
            <StateMark state={state} />
            {say(en, zh)}
          </span>
        ))}
      </div>
    </Group>
  );
}

/** The insides of a menu; `Menu` itself opens in the page "layers". */
function MenuPicture() {
  const say = useSay();
  return (
    <Group name={say("Menu", "菜单")}>
      <div className="menu" role="menu" aria-label={say("Tools & modes", "工具与模式")}>
        <MenuHead>{say("Tools & modes", "工具与模式")}</MenuHead>
        <MenuItem icon={<Paperclip className="i" />} data-pose="hover">
          {say("Attach files", "添加附件")}
        </MenuItem>
        <MenuItem icon={<BookOpen className="i" />}>{say("Use knowledge base", "使用知识库")}</MenuItem>
        <MenuItem icon={<Target className="i" />}>{say("Goal", "目标")}</MenuItem>
        <MenuLine />
        <MenuItem
          icon={<Archive className="i" />}
          disabledReason={say("The Engine does not yet provide a conversation archive API", "引擎尚未提供会话归档接口")}
        >
          {say("Archive", "归档")}
        </MenuItem>
        <MenuItem icon={<Trash2 className="i" />} danger keys="D">
          {say("Delete", "删除")}
        </MenuItem>
      </div>
    </Group>
  );
}

function LayerPictures() {
  const say = useSay();
  return (
    <Group name={say("Dialog, tooltip, toast", "对话框、提示、通知")}>
      <div className="dialog">
        <header>
          <div className="grow">
            <h2>{say("Rename", "重命名")}</h2>
          </div>
          <Button tone="quiet" icon aria-label={say("Close", "关闭")}>
            <X className="i" />
          </Button>
        </header>
        <div className="dialog-body">
          <TextField
            label={say("Name", "名称")}
            defaultValue={say("Smooth gauge readings", "平滑水位读数")}
            data-pose="focus focus-visible"
          />
        </div>
        <footer>
          <Button>{say("Cancel", "取消")}</Button>
          <Button tone="primary">{say("Save", "保存")}</Button>
        </footer>
      </div>
      <p className="kit-tip">
        <span className="tip">
          {say("Workbench", "工作台")}
          <kbd>Ctrl+J</kbd>
        </span>
      </p>
      <Toast
        icon={<CheckIcon className="i i-s" />}
        action={
          <Button tone="quiet" size="s">
            <Undo2 className="i i-s" />
            {say("Undo", "撤销")}
          </Button>
        }
      >
        {say("Project membership updated", "项目归属已更新")}
      </Toast>
    </Group>
  );
}

function Lists() {
  const say = useSay();
  return (
    <Group name={say("Rows", "行")}>
      <div className="kit-rows">
        <Row kind="sitem" current>
          <StateMark state="waiting" label={say("Awaiting permission", "等待授权")} />
          <span className="sitem-name">{say("Smooth gauge readings", "平滑水位读数")}</span>
          <time>2m</time>
          <span className="origin cut">tidewatch</span>
        </Row>
        <Row kind="sitem" data-pose="hover">
          <StateMark state="running" label={say("Working", "进行中")} />
          <span className="sitem-name">
            <span className="cut">
              {say("Import the 2024 survey and check its units", "导入 2024 年调查数据并核对单位")}
            </span>
          </span>
          <time>4m</time>
        </Row>
        <Row kind="sitem" className="unread">
          <StateMark state="done" label={say("Completed", "已完成")} />
          <span className="sitem-name">{say("Draft the release notes", "起草发布说明")}</span>
          <time>38m</time>
        </Row>
      </div>
    </Group>
  );
}

function Disclosures() {
  const say = useSay();
  return (
    <Group name={say("Disclosure", "折叠")}>
      <Disclosure summary={say("Time spent 1m 5s", "用时 1m 5s")}>{say("Content", "内容")}</Disclosure>
      <Disclosure summary={say("Processed", "已处理")} defaultOpen>
        <span className="muted">{say("Three files read, one edited.", "读取了三个文件，编辑了一个。")}</span>
      </Disclosure>
    </Group>
  );
}

function Tabs() {
  const say = useSay();
  const [tab, setTab] = useState("files");
  const [width, setWidth] = useState(224);
  return (
    <Group name={say("Tabs, splitter, empty", "标签、分隔条、空状态")}>
      <div className="kit-tabs">
        <TabList label={say("Workbench", "工作台")} value={tab} onChange={setTab}>
          <Tab value="files">{say("Files", "文件")}</Tab>
          <Tab value="plan" onClose={() => {}} closeLabel={say("Close plan", "关闭计划")}>
            {say("Plan", "计划")}
          </Tab>
          <Tab value="terminal">{say("Terminal", "终端")}</Tab>
        </TabList>
        <span className="kit-splitter">
          <Splitter
            label={say("Sidebar width", "侧栏宽度")}
            value={width}
            min={200}
            max={360}
            onChange={setWidth}
            onReset={() => setWidth(224)}
            data-pose="hover"
          />
        </span>
      </div>
      <Empty title={say("No conversations yet", "还没有会话")}>
        {say("Create a task conversation in this workspace.", "在此工作区新建一个任务会话。")}
      </Empty>
    </Group>
  );
}

function Waiting() {
  const say = useSay();
  return (
    <Group name={say("Progress, skeleton, search", "进度、骨架、搜索")}>
      <Progress label={say("Download", "下载")} percent={62} />
      <div className="kit-skeleton" aria-busy="true">
        <Skeleton />
      </div>
      <SearchField label={say("Filter models", "筛选模型")} placeholder={say("Filter models…", "筛选模型…")} />
    </Group>
  );
}

function Cards() {
  const say = useSay();
  return (
    <Group name={say("Question, error, result", "提问、错误、结果")}>
      <AskCard
        state="asking"
        kind={say("Question", "提问")}
        title={say("Which gauges should use the new gain?", "哪些水位计应使用新增益？")}
      >
        <div className="choices">
          <ChoiceRow keys="1" pressed>
            {say("All of them", "全部")}
          </ChoiceRow>
          <ChoiceRow keys="2">{say("Only the river gauges", "仅河道水位计")}</ChoiceRow>
        </div>
      </AskCard>
      <Notice
        tone="error"
        title={say("Something went wrong", "出现问题")}
        action={<Button>{say("Retry", "重试")}</Button>}
      >
        {say("Upstream connection interrupted. The reply is incomplete.", "上游连接中断，回复不完整。")}
      </Notice>
      <Card
        icon={<FileDiff className="i" />}
        title={say("Edited 2 files", "编辑了 2 个文件")}
        note={<DiffCounts additions={15} deletions={11} />}
        actions={
          <>
            <Button tone="quiet" size="s">
              <Undo2 className="i i-s" />
              {say("Undo", "撤销")}
            </Button>
            <Button size="s">{say("Review", "审阅")}</Button>
          </>
        }
      >
        <Row kind="file-row">
          <span className="cut grow">
            <span className="muted">src/river/</span>gauge.ts
          </span>
          <DiffCounts additions={3} deletions={2} />
        </Row>
        <Row kind="file-row">
          <span className="cut grow">
            <span className="muted">src/</span>smooth.ts
          </span>
          <DiffCounts additions={12} deletions={9} />
        </Row>
      </Card>
    </Group>
  );
}

export default function Kit() {
  return (
    <div className="kit">
      <div>
        <Buttons />
        <Fields />
        <Marks />
        <div className="two">
          <MenuPicture />
          <LayerPictures />
        </div>
      </div>
      <div>
        <div className="two">
          <Lists />
          <Disclosures />
        </div>
        <div className="two">
          <Waiting />
          <Tabs />
        </div>
        <Cards />
      </div>
    </div>
  );
}
