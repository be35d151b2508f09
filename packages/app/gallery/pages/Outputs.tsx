/*
 * Renders the outputs popover, two dialogs and the side-question window around one invented
 * session. When the module loads it builds a single runtime: canned answers are keyed by request
 * path, and the fill callback writes the session, its messages, their parts and a shell straight
 * into the store. The component itself only remembers which overlay is open. The session id and
 * directory it hands to the views are the same constants the fixtures use, and that is what ties
 * the views to the data.
 */
import type { MessagePart } from "@ostrel/protocol/engine";
import { useState } from "react";
import { OutputPopover } from "../../src/navigation/outputs/OutputPopover";
import { BtwWindow } from "../../src/navigation/side/BtwWindow";
import { CompactDialog } from "../../src/navigation/side/CompactDialog";
import { SessionTimelineDialog } from "../../src/navigation/timeline/SessionTimelineDialog";
import { Button } from "../../src/ui/Button";
import { TestWindow } from "../../test/TestWindow";
import { pageRuntime } from "../pageRuntime";
import { useSay } from "../useSay";

const DIRECTORY = "/home/ada/tidewatch";

export const title = "What a conversation has produced";

/**
 * Taken once at load, so the times derived from it keep their distances: the prompt lies 60 s
 * back, the answer 50 s, the task 40 s and the shell 30 s. Keep that order when changing one of
 * them, or a step would start before the message it belongs to.
 */
const NOW = Date.now();
const SESSION = "ses_outputs";
/**
 * A data URL carries the picture inside the string, so this attachment needs no file on disk,
 * unlike the CSV part, which is only a file path.
 */
const PIXEL =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPj/HwADBwIAMCbHYQAAAABJRU5ErkJggg==";

/**
 * Spread into the parts of the prompt, so the message id in a part agrees with the key it is filed
 * under in PARTS. A part moved to the other list must take the other spread as well.
 */
const question = { sessionID: SESSION, messageID: "msg_1" };
const answer = { sessionID: SESSION, messageID: "msg_2" };
const PARTS: Readonly<Record<string, MessagePart[]>> = {
  msg_1: [
    { ...question, id: "prt_1", type: "text", text: "Check the tide readings" },
    {
      ...question,
      id: "prt_2",
      type: "file",
      mime: "text/csv",
      filename: "gauges.csv",
      url: "file:///data/gauges.csv",
    },
    { ...question, id: "prt_3", type: "file", mime: "image/png", filename: "chart.png", url: PIXEL },
  ],
  msg_2: [
    {
      ...answer,
      id: "prt_4",
      type: "text",
      text: "See [the tide tables](https://tides.example.org/tables) and [report.pdf](file:///data/report.pdf).",
    },
    {
      ...answer,
      id: "prt_5",
      type: "tool",
      tool: "task",
      callID: "call_1",
      state: {
        status: "running",
        input: { description: "Look through the exporter", subagent_type: "explore" },
        title: "Look through the exporter",
        metadata: {},
        time: { start: NOW - 40_000 },
      },
    },
  ],
};

/**
 * The minutes count back from load: 42 gives a time 2,520,000 ms before NOW. The row for msg_1
 * passes 1 and so gets exactly the creation time that message has in the store.
 */
const item = (id: string, text: string, minutes: number) => ({
  id,
  time: { created: NOW - minutes * 60_000 },
  preview: text,
  attachments: 0,
});
/**
 * Both times are set and equal, so the entry stands for a finished answer rather than one still
 * being written.
 */
const entry = (id: string, asked: string, said: string) => ({
  id,
  sessionID: SESSION,
  question: asked,
  answer: said,
  time: { created: NOW, completed: NOW },
});

/**
 * The paths are built from SESSION, so a changed id stays in step with the store. The timeline
 * lists msg_0 and msg_a, which have no stored message, and announces a further page through its
 * cursor.
 */
const runtime = pageRuntime({
  answers: {
    [`/session/${SESSION}/timeline`]: {
      items: [
        item("msg_1", "Check the tide readings", 1),
        item("msg_0", "Import the 2024 survey, and tell me which stations have no readings for more than a day.", 42),
        item("msg_a", "潮位数据的单位是什么？", 300),
      ],
      hasMore: true,
      nextCursor: "next",
    },
    [`/session/${SESSION}/children`]: [],
    [`/session/${SESSION}/btw`]: {
      entries: [entry("btw_1", "What is a gauge datum?", "The **zero level** to which a gauge's readings refer.")],
    },
  },
  fill: (store) => {
    const instance = store.ensureInstance(DIRECTORY);
    const time = { created: NOW - 60_000, updated: NOW };
    // The records are written by hand here, so the instance, and on the next line the session, are
    // marked as already loaded.
    instance.hydration = "ready";
    instance.hydrated[SESSION] = true;
    instance.vcs = { branch: "smooth-readings" };
    instance.fileStatus = [{ path: "src/smooth.ts", status: "modified", added: 42, removed: 7 }];
    instance.sessions = [
      {
        id: SESSION,
        slug: "s",
        projectID: "p",
        version: "1",
        directory: DIRECTORY,
        title: "Tides",
        time,
      },
    ];
    // Busy agrees with the task part and the shell, which are both still running.
    instance.statuses[SESSION] = { type: "busy" };
    // The parentID joins the answer to its prompt, and both ids must also be keys of PARTS.
    instance.messages[SESSION] = [
      { id: "msg_1", sessionID: SESSION, role: "user", time: { created: NOW - 60_000 } },
      { id: "msg_2", sessionID: SESSION, role: "assistant", parentID: "msg_1", time: { created: NOW - 50_000 } },
    ];
    // The copy is shallow: a key added to the store's record leaves PARTS alone, but the arrays
    // inside are shared, so pushing to one would change both.
    instance.parts = { ...PARTS };
    instance.shells = [
      {
        id: "sh_1",
        sessionID: SESSION,
        type: "shell",
        command: "npm run dev",
        status: "running",
        startedAt: NOW - 30_000,
      },
    ];
  },
});
const nothing = () => {};
/**
 * A constant instead of a literal in the JSX, so BtwWindow receives the same object on each
 * render.
 */
const NO_COMMAND = { id: 0, question: "" };

export default function Outputs() {
  const say = useSay();
  // One value for three overlays means that opening one closes another; undefined means none is
  // open.
  const [open, setOpen] = useState<"timeline" | "compact" | "btw">();
  const close = () => setOpen(undefined);
  // The two dialogs are mounted only while chosen, so closing one discards its local state.
  // BtwWindow stays mounted and is shown through its visible prop. The popover is open for good,
  // because its callbacks do nothing.
  return (
    <TestWindow runtime={runtime} directory={DIRECTORY}>
      <div style={{ display: "flex", gap: 8 }}>
        <Button data-open="timeline" onClick={() => setOpen("timeline")}>
          {say("Timeline", "时间线")}
        </Button>
        <Button data-open="compact" onClick={() => setOpen("compact")}>
          {say("Compact", "压缩")}
        </Button>
        <Button data-open="btw" onClick={() => setOpen("btw")}>
          {say("Side question", "旁路问题")}
        </Button>
      </div>
      {open === "timeline" && (
        <SessionTimelineDialog
          sessionID={SESSION}
          onClose={close}
          revealMessage={async () => true}
          onSelectSession={async () => {}}
          onForkTurn={async () => {}}
        />
      )}
      {open === "compact" && <CompactDialog sessionID={SESSION} onClose={close} />}
      <BtwWindow
        sessionID={SESSION}
        sessionTitle="Smooth gauge readings"
        visible={open === "btw"}
        command={NO_COMMAND}
        onClose={close}
      />
      <div className="sheet" style={{ position: "relative", height: 720 }}>
        <OutputPopover
          open
          beside
          sessionID={SESSION}
          mode="code"
          onOpenDock={nothing}
          onOpenPane={nothing}
          onClose={nothing}
        />
      </div>
    </TestWindow>
  );
}
