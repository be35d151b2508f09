import { useState } from "react";
import { HomeView } from "../../src/home/HomeView";
import { RuntimeContext } from "../../src/runtime/provider/hooks";
import {
  createWorkspaceSessionSummaries,
  registerWorkspaceSessionSummaries,
} from "../../src/session/lifecycle/summaries";
import type { NotificationRecord } from "../../src/session/notices/notificationRecords";
import { projectGroupStore } from "../../src/state/projectGroupStore";
import { addWorkspace, readStoredWorkspaceList } from "../../src/state/workspaces";
import { Button } from "../../src/ui/Button";
import { localPageStorage } from "../../src/util/storage";
import { pageRuntime } from "../pageRuntime";
import { useSay } from "../useSay";

export const title = "Home: galaxy, board, lists";

const NOW = Date.now();
const MINUTE = 60_000;
const PROJECTS = [
  "/work/tidewatch",
  "/work/river-feed",
  "/work/harbor-map",
  "/work/station-db",
  "/work/lighthouse",
  "/work/field-notes",
  "/work/sketchbook",
  "/work/atlas",
  "/work/atlas/atlas-cli",
  "/work/atlas/atlas-docs",
];
const SESSIONS = [
  { id: "ses_smooth", directory: "/work/tidewatch", title: "Smooth gauge readings", age: 2 },
  { id: "ses_import", directory: "/work/harbor-map", title: "Import the 2024 survey", age: 4 },
  { id: "ses_notes", directory: "/work/field-notes", title: "Draft the release notes", age: 38 },
  { id: "ses_feed", directory: "/work/river-feed", title: "雨量数据的导入与校验", age: 61 },
  { id: "ses_cli", directory: "/work/atlas/atlas-cli", title: "Parse the flags", age: 300 },
];

const storage = localPageStorage();
if (storage && !readStoredWorkspaceList(storage)?.includes("/work/tidewatch")) {
  for (const directory of PROJECTS) addWorkspace(storage, directory);
  const group = projectGroupStore.createGroup("Tide services");
  for (const directory of PROJECTS.slice(0, 4)) projectGroupStore.assignProject(directory, group, false);
}
const place = { city: "上海", lat: 31.23, lon: 121.47 };
storage?.setItem("ostrel.weather.place.v1", JSON.stringify({ place, fetchedAt: NOW, triedAt: NOW }));
storage?.setItem(
  "ostrel.weather.v1",
  JSON.stringify({
    fetchedAt: NOW,
    place,
    code: "partly-cloudy",
    tempC: 21,
    sunrise: "05:00",
    sunset: "19:00",
    timeZone: "Asia/Shanghai",
  }),
);

const memory = (id: string, key: string, content: string, confidence: number) => ({
  id,
  key,
  content,
  category: "convention",
  files: [],
  confidence,
  source: { sessionID: "ses_smooth", timestamp: NOW },
});

const runtime = pageRuntime({
  answers: {
    "/project/memory": {
      version: 1,
      updated: NOW,
      entries: [
        memory("1", "convention:tests", "Tests run with Vitest; each names what the user sees.", 0.9),
        memory("2", "solution:tide-gauges", "A gauge that is silent for more than an hour is shown as unknown.", 0.6),
      ],
    },
  },
  fill: (store) => {
    for (const directory of PROJECTS) {
      const instance = store.ensureInstance(directory);
      instance.hydration = "ready";
      instance.sessions = SESSIONS.filter((each) => each.directory === directory).map(({ age, ...session }) => ({
        ...session,
        slug: session.id,
        projectID: "prj",
        version: "1",
        time: { created: NOW - age * MINUTE, updated: NOW - age * MINUTE },
      }));
    }
    Object.assign(store.ensureInstance("/work/harbor-map").statuses, { ses_import: { type: "busy" } });
    Object.assign(store.ensureInstance("/work/river-feed").statuses, { ses_feed: { type: "busy" } });
    store.ensureInstance("/work/tidewatch").permissions["ses_smooth"] = [
      { id: "per_1", sessionID: "ses_smooth", permission: "bash", patterns: [], always: [], metadata: {} },
    ];
  },
});

registerWorkspaceSessionSummaries(runtime, createWorkspaceSessionSummaries(runtime.store));

const notice = (id: string, kind: NotificationRecord["kind"], summary: string, read: boolean): NotificationRecord => ({
  id,
  kind,
  directory: "/work/tidewatch",
  sessionID: "ses_smooth",
  summary,
  createdAt: NOW - 3 * MINUTE,
  read,
  persistent: false,
});
const NOTICES = [
  notice("1", "approval", "权限请求", false),
  notice("2", "question", "需要回答的问题", false),
  notice("3", "task", "后台任务已完成", true),
];
const nothing = () => {};

export default function Home() {
  const say = useSay();
  const [nav, setNav] = useState("graph");
  const [hasProjects, setHasProjects] = useState(true);
  const [scratchRequest, setScratchRequest] = useState(0);
  return (
    <RuntimeContext value={runtime}>
      <div style={{ display: "flex", gap: 8, marginBottom: 8 }}>
        {["graph", "grid", "recent", "notif", "template"].map((each) => (
          <Button key={each} data-nav={each} pressed={nav === each} onClick={() => setNav(each)}>
            {each}
          </Button>
        ))}
        <Button data-nav="empty" pressed={!hasProjects} onClick={() => setHasProjects(!hasProjects)}>
          {say("No projects", "没有项目")}
        </Button>
        <Button data-nav="scratch" onClick={() => setScratchRequest(scratchRequest + 1)}>
          {say("Quick question", "临时对话")}
        </Button>
      </div>
      <div className="sheet" style={{ height: "calc(100vh - 140px)", minHeight: 420 }}>
        <HomeView
          mode="code"
          workspaceAvailable={hasProjects}
          workspaceHistoryRevision={0}
          nav={nav}
          onNav={setNav}
          onOpenProject={nothing}
          onWorkspaceContextMenu={(_, event) => event.preventDefault()}
          onSelectSession={nothing}
          onAddWorkspace={nothing}
          onScratchSend={async () => {
            throw new Error(say("The engine did not answer", "引擎没有应答"));
          }}
          scratchRequest={scratchRequest}
          approvals={{ count: 1, title: "Smooth gauge readings", dir: "/work/tidewatch", sessionID: "ses_smooth" }}
          onOpenApprovals={nothing}
          notifications={NOTICES}
          onSelectNotification={nothing}
          onMarkNotificationRead={nothing}
          onMarkAllNotificationsRead={nothing}
        />
      </div>
    </RuntimeContext>
  );
}
