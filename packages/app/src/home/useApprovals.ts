import { useMemo } from "react";
import { translate } from "../i18n/translate";
import { useLocale } from "../i18n/useLocale";
import { useRuntime } from "../runtime/provider/hooks";
import type { EngineState } from "../runtime/store/engineStore";
import type { SessionCatalog } from "../session/lifecycle/summaries";
import { getSessionCatalogLoader } from "../session/lists/catalogue";
import type { OverviewSnapshots } from "../session/lists/overviewPoller";
import { sessionRootOrSelf } from "../session/lists/sessionTree";
import { collectNotificationSources } from "../session/notices/notificationRecords";
import type { QuestionOwnershipResolver } from "../session/questions/resolver";
import { noticeTitle, rowTitle } from "../session/titles/autoTitle";
import { isQuestionOpen } from "../thread/models/questions";
import type { HomeApprovals } from "./stage/ActivityStack";

/**
 * What waits for the user in the open projects, whatever the notifications are set to. Of the first request it names the
 * conversation at the top: the card of a subagent stands there, too.
 */
export function approvalsHere(
  state: EngineState,
  questions?: Pick<QuestionOwnershipResolver, "owner" | "resolved">,
): HomeApprovals | null {
  const requests = collectNotificationSources(state, questions?.owner, questions?.resolved).filter(
    ({ directory }) => state.instances[directory]?.hydration === "ready",
  );
  const [first] = requests;
  if (!first) return null;
  const { directory: dir } = first;
  const instance = state.instances[dir];
  const sessionID = sessionRootOrSelf(instance?.sessions ?? [], first.sessionID);
  return { count: requests.length, title: noticeTitle(instance, sessionID), dir, sessionID };
}

/** What waits for the user in projects that aren't open. */
export function requestsElsewhere(
  { instances }: EngineState,
  overview: OverviewSnapshots,
): readonly { readonly directory: string; readonly sessionID: string }[] {
  return [...overview].flatMap(([directory, { permissions, questions }]) => {
    if (instances[directory]?.hydration === "ready") return [];
    const open = questions.filter((question) => isQuestionOpen(question, undefined));
    return [...permissions, ...open].map(({ sessionID }) => ({ directory, sessionID }));
  });
}

/** What waits for the user in all projects. */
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
    const others = requestsElsewhere(runtime.store.get(), overview);
    const [first] = others;
    if (!first) return ofOpenProjects;
    const count = others.length + (ofOpenProjects?.count ?? 0);
    if (ofOpenProjects) return { ...ofOpenProjects, count };
    const { directory: dir } = first;
    const { sources } = getSessionCatalogLoader(runtime).getSnapshot();
    const sessions = sources.find(({ directory }) => directory === dir)?.sessions ?? [];
    const sessionID = sessionRootOrSelf(sessions, first.sessionID);
    const session = recent.find(({ directory, id }) => directory === dir && id === sessionID);
    const title = session
      ? rowTitle(runtime.store.get().instances[dir], session)
      : translate("shell.notice.permission");
    return { count, title, dir, sessionID };
  }, [runtime, ofOpenProjects, overview, recent, locale]);
}
