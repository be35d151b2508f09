/*
 * Shows the parts that surround a thread: change cards with a rolling counter, error banners, and
 * the find bar with its failure dialog. Three independent groups are stacked by the page
 * component, and each keeps its own state, so a click in one does not render the others again. The
 * data is fixed, and most callbacks do nothing; only the counter and the dialog respond through
 * state held here.
 */
import { type ReactNode, useState } from "react";
import { RollingDigits } from "../../src/thread/changes/RollingDigits";
import { TurnChangeCard } from "../../src/thread/changes/TurnChangeCard";
import { WorkingChangesChip } from "../../src/thread/changes/WorkingChangesChip";
import { TranscriptErrorBanner } from "../../src/thread/errors/TranscriptErrorBanner";
import { TranscriptErrorList } from "../../src/thread/errors/TranscriptErrorList";
import { ConversationFindBar } from "../../src/thread/find/ConversationFindBar";
import { SessionTimelineErrorDialog } from "../../src/thread/find/SessionTimelineError";
import { summarizeFileChanges } from "../../src/thread/models/fileChanges";
import { Button } from "../../src/ui/Button";
import { useSay } from "../useSay";

export const title = "Change card, errors, find";

/**
 * Chosen for their extremes: a file with no deletions, a very long path and a four-digit count.
 * Together they add 1261 lines and remove 99. The cards below also use slices, so the order
 * matters: the first entry alone makes the single-file card, and the next two make a card with 53
 * additions and 9 deletions.
 */
const FILES = [
  { path: "src/river/gauge.ts", additions: 3, deletions: 2 },
  { path: "src/smooth.ts", additions: 12, deletions: 9 },
  { path: "bench/river.json", additions: 41, deletions: 0 },
  {
    path: "packages/forecast/src/interpolation/harmonics/coefficients/tidal-constituents.generated.ts",
    additions: 1204,
    deletions: 87,
  },
  { path: "README.md", additions: 1, deletions: 1 },
];
const TRACE_ID = "5c1f9a27e3b04d68a9f2c7d1048be635";
const nothing = () => {};

/**
 * The title prop is renamed to heading so that it does not shadow the title this module exports.
 */
function Group({ title: heading, children }: { title: string; children: ReactNode }) {
  return (
    <section style={{ display: "grid", gap: 10 }}>
      <h2 style={{ fontSize: "var(--fs-13)", color: "var(--muted)", fontWeight: 500 }}>{heading}</h2>
      {children}
    </section>
  );
}

function Changes() {
  const say = useSay();
  // Feeds both the chip and the rolling digits, so they change together. One click takes 1215 to
  // 1312, which alters the hundreds and the units while the tens digit stays the same.
  const [additions, setAdditions] = useState(1215);
  // The second diff has no counts, so the chip is also shown with a file whose numbers are
  // unknown.
  const diffs = [{ file: "src/smooth.ts", additions, deletions: 11 }, { file: "src/river/gauge.ts" }];
  // The three cards differ in their undo prop: ready to run, left out, and failed with an error
  // message.
  return (
    <Group title={say("Changes of a turn", "一轮的改动")}>
      <TurnChangeCard
        turnID="msg_1"
        summary={summarizeFileChanges(FILES)}
        undo={{ busy: false, error: undefined, run: nothing }}
      />
      <TurnChangeCard turnID="msg_2" summary={summarizeFileChanges(FILES.slice(0, 1))} />
      <TurnChangeCard
        turnID="msg_3"
        summary={summarizeFileChanges(FILES.slice(1, 3))}
        undo={{ busy: false, error: "撤销改动失败", run: nothing }}
      />
      <div style={{ display: "flex", gap: 12, alignItems: "center" }}>
        <WorkingChangesChip diffs={diffs} running turnID="msg_4" />
        <Button size="s" data-testid="roll" onClick={() => setAdditions(additions + 97)}>
          +97
        </Button>
        <RollingDigits value={additions} />
      </div>
    </Group>
  );
}

/**
 * The banners run from a bare message to one with a trace id and a public error, then to the
 * document mode and the inline variant with its own action. The list at the end takes error
 * records instead, here one that is being retried.
 */
function Errors() {
  const say = useSay();
  return (
    <Group title={say("Errors", "错误")}>
      <TranscriptErrorBanner message="ProviderModelNotFoundError: lyra-2-preview is not served here (token=abc123)" />
      <TranscriptErrorBanner
        message="Upstream answered 503 after 30 s"
        traceID={TRACE_ID}
        publicError={{ action: "retry", reason: "model_busy", requestID: "req_81f2" }}
      />
      <TranscriptErrorBanner
        message="stream closed before the last frame"
        publicError={{ recovery: "continuing", recoveryAction: "check_result", requestID: "req_81f3" }}
      />
      <TranscriptErrorBanner mode="doc" message="Export failed: missing glyphs for U+6F6E in NotoSans" />
      <TranscriptErrorBanner
        variant="inline"
        message={say("The message could not be sent.", "消息未能发送。")}
        action={{ label: say("Retry", "重试"), onClick: nothing, testId: "retry" }}
      />
      <TranscriptErrorList
        mode="code"
        errors={[{ id: "e1", message: "socket hang up", turnID: "msg_1", disposition: "retrying" }]}
      />
    </Group>
  );
}

function Find() {
  const say = useSay();
  const [isDialogOpen, setDialogOpen] = useState(false);
  // This one string is the message the bar searches, its fingerprint and the paragraph on the
  // page. Keeping them the same lets a match in the message also be found in the rendered text,
  // and a change of language changes all three.
  const answer = say(
    "The gain now follows the time between two readings. Readings that are missing no longer weigh twelve times.",
    "增益现在取决于两次读数之间的时间。缺失的读数不再按十二倍计算。",
  );
  const messages = [{ id: "msg_9", role: "assistant", text: answer }];
  // The article's data-message-id repeats the id in messages, so the searched message and its
  // element can be paired. The second bar has no messages and is held in its loading state. The
  // error dialog is mounted only while open.
  return (
    <Group title={say("Find", "查找")}>
      <ConversationFindBar
        messages={messages}
        messageFingerprint={answer}
        onClose={nothing}
        revealMessage={revealNothing}
      />
      <div data-testid="transcript">
        <article className="thread-message" data-message-id="msg_9">
          <p data-testid="msg-assistant">{answer}</p>
        </article>
      </div>
      <ConversationFindBar
        messages={[]}
        messageFingerprint=""
        loading
        onClose={nothing}
        revealMessage={revealNothing}
      />
      <div>
        <Button data-testid="timeline-error" onClick={() => setDialogOpen(true)}>
          {say("Timeline that can't be drawn", "无法显示的时间线")}
        </Button>
      </div>
      {isDialogOpen && <SessionTimelineErrorDialog onClose={() => setDialogOpen(false)} />}
    </Group>
  );
}

/**
 * Find uses this constant although it is declared later; that works because the component body
 * runs at render, after the module has been evaluated.
 */
const revealNothing = async () => {};

export default function ThreadPage() {
  return (
    <div className="thread" style={{ display: "grid", gap: 28, maxWidth: 720, padding: 24 }}>
      <Changes />
      <Errors />
      <Find />
    </div>
  );
}
