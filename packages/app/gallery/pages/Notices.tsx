/*
 * Shows the notification centre as an icon, as an embedded list and as an empty, disabled list,
 * then a question notice and an overview across projects. The notices are plain records passed as
 * props, with callbacks that do nothing, so marking one as read changes nothing on the page. The
 * overview gets its sessions from CATALOG, and the runtime in RuntimeContext supplies the matching
 * statuses and a permission request.
 */
import type { SessionInfo, SessionStatus } from "@ostrel/protocol/engine";
import { useState } from "react";
import { RuntimeContext } from "../../src/runtime/provider/hooks";
import type { SessionCatalogSnapshot } from "../../src/session/lists/catalogue";
import { ActiveOverviewPalette } from "../../src/session/notices/ActiveOverviewPalette";
import { NotificationCenter } from "../../src/session/notices/NotificationCenter";
import { type NotificationRecord, notificationId } from "../../src/session/notices/notificationRecords";
import { QuestionTaskNotice } from "../../src/session/notices/QuestionTaskNotice";
import { Button } from "../../src/ui/Button";
import { pageRuntime } from "../pageRuntime";
import { useSay } from "../useSay";

export const title = "Notices, overview";

const DIRECTORY = "/home/ada/projects/orchard";
/**
 * Months count from zero in this constructor, so 4 is May. The parts are read as local time, which
 * keeps the clock at 12:04 whatever the time zone.
 */
const NOON = new Date(2026, 4, 12, 12, 4).getTime();

/**
 * Completes a record from its kind and summary. The id is computed from those two with ses_1, so
 * records that share both would get the same id, and passing another sessionID would not alter it.
 */
function record(
  fields: Partial<NotificationRecord> & Pick<NotificationRecord, "kind" | "summary">,
): NotificationRecord {
  // The spread comes last so that given fields replace the defaults, as read: true does for the
  // error record.
  return {
    id: notificationId(fields.kind, DIRECTORY, "ses_1", fields.summary),
    directory: DIRECTORY,
    sessionID: "ses_1",
    createdAt: NOON,
    read: false,
    persistent: false,
    ...fields,
  };
}

/**
 * Times step back from NOON by 0, 1, 30 and 90 minutes, giving 12:04, 12:03, 11:34 and 10:34.
 * Position matters: slice(1, 2) below picks the question for QuestionTaskNotice, so it has to stay
 * second.
 */
const RECORDS: readonly NotificationRecord[] = [
  record({ kind: "approval", summary: "权限请求" }),
  record({ kind: "question", summary: "需要回答的问题", requestID: "q1", createdAt: NOON - 60_000 }),
  record({
    kind: "task",
    summary: "user-outcome:done",
    sessionTitle: "Prune the seed importer and cover its errors with tests",
    createdAt: NOON - 1_800_000,
  }),
  record({ kind: "error", summary: "user-outcome:error", read: true, createdAt: NOON - 5_400_000 }),
];

const session = (id: string, name: string, directory: string): SessionInfo => ({
  id,
  slug: id,
  projectID: "prj",
  directory,
  title: name,
  version: "1",
  time: { created: NOON, updated: NOON },
});

const PROJECTS = ["/home/ada/projects/orchard", "/home/ada/projects/almanac", "/home/ada/projects/quiet"];
/**
 * One session awaits a permission, one is busy, and ses_c is neither and has no title. The quiet
 * project gets no session, so its list in the catalogue and the store is empty.
 */
const SESSIONS = [
  session("ses_a", "Prune the seed importer", "/home/ada/projects/orchard"),
  session("ses_b", "Moon phases for the calendar", "/home/ada/projects/almanac"),
  session("ses_c", "", "/home/ada/projects/almanac"),
];
const STATUSES: Readonly<Record<string, SessionStatus>> = { ses_b: { type: "busy" } };

/**
 * Activity drops by one millisecond per row, which gives the rows distinct, descending times
 * although the sessions themselves all carry NOON.
 */
const CATALOG: SessionCatalogSnapshot = {
  rows: SESSIONS.map((each, index) => ({
    directory: each.directory,
    projectName: each.directory.split("/").at(-1) ?? "",
    session: each,
    activity: NOON - index,
  })),
  sources: PROJECTS.map((directory) => ({
    directory,
    sessions: SESSIONS.filter((each) => each.directory === directory),
  })),
  directories: PROJECTS,
  loading: false,
  loaded: 3,
  awaited: [],
  errors: [],
  revision: 1,
};

const runtime = pageRuntime({
  answers: {
    "/session/status": STATUSES,
    "/permission": [{ id: "per_1", sessionID: "ses_a", permission: "edit", patterns: [], always: [], metadata: {} }],
    "/question": [],
  },
  // Writes only the session lists; the busy status and the permission are available solely through
  // the answers above.
  fill: (store) => {
    for (const directory of PROJECTS) {
      store.ensureInstance(directory).sessions = SESSIONS.filter((each) => each.directory === directory);
    }
  },
});

export default function Notices() {
  const say = useSay();
  const [isOpen, setIsOpen] = useState(false);
  // Shared by the three centres. unreadCount is a literal that must match RECORDS, where three of
  // four are unread. The last centre spreads this first and then overrides the list, the count and
  // enabled; with the spread placed after them, those overrides would be lost.
  const center = {
    notifications: RECORDS,
    unreadCount: 3,
    enabled: true,
    onSelect: () => {},
    onMarkAllRead: () => {},
    onMarkRead: () => {},
  };
  return (
    <RuntimeContext value={runtime}>
      <div style={{ padding: 24, display: "grid", gap: 16, maxWidth: 420, justifyItems: "start" }}>
        <div data-testid="global-rail" style={{ width: 36 }}>
          <NotificationCenter {...center} variant="icon" />
        </div>
        <div style={{ width: "100%" }}>
          <NotificationCenter {...center} placement="embedded" open />
        </div>
        <div style={{ width: "100%" }}>
          <NotificationCenter
            {...center}
            notifications={[]}
            unreadCount={0}
            enabled={false}
            placement="embedded"
            open
          />
        </div>
        {RECORDS.slice(1, 2).map((notice) => (
          <QuestionTaskNotice key={notice.id} notification={notice} onOpen={() => {}} onDismiss={() => {}} />
        ))}
        <Button data-testid="open-overview" onClick={() => setIsOpen(true)}>
          {say("Across projects", "跨项目进行中")}
        </Button>
        {isOpen && (
          <ActiveOverviewPalette catalog={CATALOG} onClose={() => setIsOpen(false)} onSelect={async () => false} />
        )}
      </div>
    </RuntimeContext>
  );
}
