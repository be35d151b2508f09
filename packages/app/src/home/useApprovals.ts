import { useMemo } from "react";
import { translate } from "../i18n/translate";
import { useLocale } from "../i18n/useLocale";
import { useRuntime } from "../runtime/provider/hooks";
import type { EngineState } from "../runtime/store/engineStore";
import { taskLifecycleLabelKey } from "../session/lifecycle/state";
import type { SessionCatalog } from "../session/lifecycle/summaries";
import { getSessionCatalogLoader } from "../session/lists/catalogue";
import type { OverviewSnapshots } from "../session/lists/overviewPoller";
import { sessionRootOrSelf } from "../session/lists/sessionTree";
import { listedTitle } from "../session/titles/autoTitle";
import type { HomeApprovals } from "./stage/ActivityStack";

/**
 * The requests for a permission that the notification centre doesn't know. It has those in the store, where an event may
 * have put a single conversation of a project that isn't open here.
 */
export function approvalsElsewhere(
  { instances }: EngineState,
  overview: OverviewSnapshots,
): readonly { readonly directory: string; readonly sessionID: string }[] {
  return [...overview].flatMap(([directory, { permissions }]) => {
    const instance = instances[directory];
    if (instance?.hydration === "ready") return [];
    return permissions
      .filter(({ id, sessionID }) => !instance?.permissions[sessionID]?.some((known) => known.id === id))
      .map(({ sessionID }) => ({ directory, sessionID }));
  });
}

/** A question isn't approved, so it doesn't count. But while one waits, it would be false that nothing needs the user. */
function waitingQuestion(recent: SessionCatalog["recent"]): HomeApprovals | null {
  const asking = recent.find(({ lifecycle }) => lifecycle === "waiting-question");
  if (!asking) return null;
  const title = `${translate(taskLifecycleLabelKey(asking.lifecycle))} · ${listedTitle(asking)}`;
  return { count: 0, title, dir: asking.directory, sessionID: asking.id };
}

/** The requests for a permission in all projects, each once; without any, a question that waits. */
export function useApprovals(
  ofOpenProjects: HomeApprovals | null,
  overview: OverviewSnapshots,
  { recent }: SessionCatalog,
): HomeApprovals | null {
  const runtime = useRuntime();
  const locale = useLocale();
  // The store is read again with each new overview and when requests of open projects change. The words follow the
  // language.
  return useMemo(() => {
    const others = approvalsElsewhere(runtime.store.get(), overview);
    const [first] = others;
    if (!first) return ofOpenProjects ?? waitingQuestion(recent);
    const count = others.length + (ofOpenProjects?.count ?? 0);
    if (ofOpenProjects) return { ...ofOpenProjects, count };
    const { directory: dir } = first;
    const { sources } = getSessionCatalogLoader(runtime).getSnapshot();
    const sessions = sources.find(({ directory }) => directory === dir)?.sessions ?? [];
    const sessionID = sessionRootOrSelf(sessions, first.sessionID);
    const session = recent.find(({ directory, id }) => directory === dir && id === sessionID);
    return { count, title: session ? listedTitle(session) : translate("shell.notice.permission"), dir, sessionID };
  }, [runtime, ofOpenProjects, overview, recent, locale]);
}
