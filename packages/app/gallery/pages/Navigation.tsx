/*
 * Shows ProjectRail in three columns: with a catalogue of recent conversations, for one project,
 * and for a directory without data. SESSIONS is the single source for the catalogue's flat rows,
 * its groups by project and the instances in the store, so all of them agree. The rails read the
 * runtime from RuntimeContext, while the catalogue and callbacks arrive as props. Statuses and the
 * permission are supplied twice, as prepared answers and as store content.
 */
import type { PermissionRequest, SessionInfo, SessionStatus } from "@ostrel/protocol/engine";
import { ProjectRail } from "../../src/navigation/rail/ProjectRail";
import { RuntimeContext } from "../../src/runtime/provider/hooks";
import type { SessionCatalogSnapshot } from "../../src/session/lists/catalogue";
import { pageRuntime } from "../pageRuntime";
import { useSay } from "../useSay";
import "../../src/shell/shell.css";

export const title = "Sidebar: recent conversations, one project";

/**
 * Read once on import, so all sessions are dated from the same instant and the gaps between them
 * are exact.
 */
const NOW = Date.now();
const MINUTE = 60_000;
const PROJECTS = ["/work/tidewatch", "/work/harbor-map", "/work/field-notes"];

/**
 * Creation and last update get the same time; minutesAgo 2 puts both 120,000 ms before NOW.
 */
const session = (id: string, directory: string, name: string, minutesAgo: number): SessionInfo => ({
  id,
  slug: id,
  projectID: "prj",
  directory,
  title: name,
  version: "1",
  time: { created: NOW - minutesAgo * MINUTE, updated: NOW - minutesAgo * MINUTE },
});

/**
 * Listed newest first, and the catalogue rows keep this order without sorting. The ages run from
 * minutes over hours to 1500 minutes, which is 25 hours, and 3 * 1440, which is three days. Six
 * sessions belong to tidewatch, two to harbor-map and one to field-notes.
 */
const SESSIONS: readonly SessionInfo[] = [
  session("ses_smooth", "/work/tidewatch", "Smooth gauge readings", 2),
  session("ses_import", "/work/harbor-map", "Import the 2024 survey", 4),
  session("ses_tiles", "/work/harbor-map", "Why do the tiles flicker?", 11),
  session("ses_notes", "/work/field-notes", "Draft the release notes of the summer voyage", 38),
  session("ses_charts", "/work/tidewatch", "Move charts to a worker", 61),
  session("ses_gaps", "/work/tidewatch", "Write tests for gaps", 130),
  session("ses_station", "/work/tidewatch", "Rename the station table", 300),
  session("ses_export", "/work/tidewatch", "Port the exporter", 1500),
  session("ses_old", "/work/tidewatch", "潮位数据的导入与校验", 3 * 1440),
];
const STATUSES: Readonly<Record<string, SessionStatus>> = { ses_import: { type: "busy" }, ses_gaps: { type: "busy" } };
const PERMISSION: PermissionRequest = {
  id: "per_1",
  sessionID: "ses_smooth",
  permission: "bash",
  patterns: [],
  always: [],
  metadata: {},
};

/**
 * projectName is the last path segment, so /work/harbor-map gives harbor-map. The fallback to an
 * empty string satisfies the type of at(), as split returns at least one element here.
 */
const CATALOG: SessionCatalogSnapshot = {
  rows: SESSIONS.map((each) => ({
    directory: each.directory,
    projectName: each.directory.split("/").at(-1) ?? "",
    session: each,
    activity: each.time.updated,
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
    "/permission": [PERMISSION],
    "/question": [{ id: "que_1", sessionID: "ses_tiles", questions: [] }],
  },
  // Gives each project its own sessions but copies the whole STATUSES table into every instance,
  // so tidewatch also holds the entry for ses_import. The permission goes only to tidewatch, where
  // ses_smooth lives. The question about ses_tiles is not written here and exists only as an
  // answer.
  fill: (store) => {
    for (const directory of PROJECTS) {
      const instance = store.ensureInstance(directory);
      instance.hydration = "ready";
      instance.sessions = SESSIONS.filter((each) => each.directory === directory);
      Object.assign(instance.statuses, STATUSES);
      if (directory === "/work/tidewatch") instance.permissions["ses_smooth"] = [PERMISSION];
    }
  },
});

const nothing = () => {};
const actions = { rename: nothing, remove: async () => {}, fork: nothing, openWindow: nothing };

/**
 * Imitates the shell around a rail: 224px of sidebar beside a 120px strip of sheet. The row's
 * minimum of 0 keeps a long list from stretching it beyond the fixed 640px height.
 */
function Column({ children, name }: { readonly children: React.ReactNode; readonly name: string }) {
  return (
    <div
      style={{ display: "grid", gridTemplate: "minmax(0, 1fr) / 224px 120px", height: 640, background: "var(--bg)" }}
    >
      <aside className="sidebar" style={{ gridRow: 1 }} aria-label={name}>
        <div className="sidebar-content">{children}</div>
      </aside>
      <div className="sheet" />
    </div>
  );
}

/**
 * What differs between the columns is which props they pass. /work/empty is not in PROJECTS, so
 * fill prepares no sessions for it.
 */
export default function Navigation() {
  const say = useSay();
  return (
    <RuntimeContext value={runtime}>
      <div style={{ display: "flex", flexWrap: "wrap", gap: 32 }}>
        <Column name={say("Recent", "最近")}>
          <ProjectRail
            directory="/work/tidewatch"
            activeSessionId="ses_smooth"
            showCreateSession
            recentCatalog={CATALOG}
            recentActions={actions}
            onSelectRecent={async () => false}
          />
        </Column>
        <Column name={say("One project", "一个项目")}>
          <ProjectRail
            directory="/work/tidewatch"
            activeSessionId="ses_smooth"
            showCreateSession
            onOpenKnowledge={nothing}
            onDeleteSession={async () => {}}
          />
        </Column>
        <Column name={say("Empty", "空")}>
          <ProjectRail directory="/work/empty" showCreateSession />
        </Column>
      </div>
    </RuntimeContext>
  );
}
