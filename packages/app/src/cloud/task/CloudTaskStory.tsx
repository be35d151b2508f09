import { Cloud, MessageSquare, Monitor, Target } from "lucide-react";
import { useMemo, useState } from "react";
import { Button } from "../../ui/Button";
import { Disclosure } from "../../ui/Disclosure";
import { StateMark } from "../../ui/StateMark";
import { formatSpan } from "../model/formats";
import type { CloudTaskRecord } from "../model/records";
import { isTerminal } from "../model/status";
import { buildCloudChapters, type CloudChapter, type CloudTraceEntry } from "../model/story";
import "./CloudTaskStory.css";
import { CloudTraceEntryView, type ReadFullEntry } from "./CloudTraceEntryView";
import { chapterStatistics, chapterSummary } from "./storyTexts";

const FIRST_ENTRIES = 60;
const MORE_ENTRIES = 200;
const CHAPTER_ICONS = { local: Monitor, brief: Cloud, turn: Target, steer: MessageSquare } as const;

interface CloudTaskStoryProps {
  readonly task: CloudTaskRecord;
  readonly trace: readonly CloudTraceEntry[];
  readonly loading: boolean;
  readonly onFull: ReadFullEntry;
}

/** What the agent did, chapter by chapter. */
export function CloudTaskStory({ task, trace, loading, onFull }: CloudTaskStoryProps) {
  const since = task.time?.created;
  const chapters = useMemo(() => buildCloudChapters(trace, since), [trace, since]);
  if (!loading && chapters.length === 0 && isTerminal(task)) return null;
  return (
    <section aria-label="执行过程" className="cloud-story" data-testid="cloud-trace-list">
      <h2>执行过程</h2>
      {chapters.map((chapter) => (
        <CloudChapterView
          key={chapter.id}
          chapter={chapter}
          last={chapter === chapters.at(-1)}
          task={task}
          onFull={onFull}
        />
      ))}
      {chapters.length === 0 && (
        <p className="muted">{loading ? "正在读取执行记录…" : "Agent 正在启动，执行记录马上出现…"}</p>
      )}
    </section>
  );
}

interface CloudChapterViewProps extends Pick<CloudTaskStoryProps, "task" | "onFull"> {
  readonly chapter: CloudChapter;
  readonly last: boolean;
}

function CloudChapterView({ chapter, last, task, onFull }: CloudChapterViewProps) {
  const { id, kind, title, entries, live, start, end } = chapter;
  const [chosen, setChosen] = useState<boolean>();
  const [shown, setShown] = useState(FIRST_ENTRIES);
  const Icon = CHAPTER_ICONS[kind];
  const hidden = entries.length - shown;
  return (
    <Disclosure
      className="cloud-chapter"
      data-testid="cloud-turn-activity"
      data-chapter-id={id}
      open={chosen ?? (last || (live && kind !== "local"))}
      onToggle={setChosen}
      summary={
        <>
          <Icon className="i" />
          <b className="cut">{title}</b>
          <span className="grow cut">{chapterSummary(chapter)}</span>
          {live && last && !isTerminal(task) ? (
            <StateMark state="running" label="运行中" />
          ) : (
            <span className="num">{formatSpan(end - start)}</span>
          )}
        </>
      }
    >
      <p className="cloud-chapter-stats" data-testid="cloud-chapter-stats">
        {chapterStatistics(chapter).join(" · ")}
      </p>
      {hidden > 0 && (
        <Button size="s" data-testid="cloud-chapter-earlier" onClick={() => setShown(shown + MORE_ENTRIES)}>
          显示更早的 {hidden} 条
        </Button>
      )}
      {entries.slice(-shown).map((entry) => (
        <CloudTraceEntryView key={entry.id} entry={entry} root={task.worktree} onFull={onFull} />
      ))}
    </Disclosure>
  );
}
