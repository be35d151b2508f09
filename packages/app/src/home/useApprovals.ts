import { useMemo } from "react";
import { translate } from "../i18n/translate";
import { useLocale } from "../i18n/useLocale";
import { useRuntime } from "../runtime/provider/hooks";
import type { SessionCatalog } from "../session/lifecycle/summaries";
import { getSessionCatalogLoader } from "../session/lists/catalogue";
import type { OverviewSnapshots } from "../session/lists/overviewPoller";
import { sessionRootOrSelf } from "../session/lists/sessionTree";
import { listedTitle } from "../session/titles/autoTitle";
import type { HomeApprovals } from "./stage/ActivityStack";

/** The requests for a permission, each once: those of open projects are known already, the others from the overview. */
export function useApprovals(
  ofOpenProjects: HomeApprovals | null,
  overview: OverviewSnapshots,
  { recent }: SessionCatalog,
): HomeApprovals | null {
  const runtime = useRuntime();
  const locale = useLocale();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the words follow the language
  return useMemo(() => {
    const others = [...overview].flatMap(([directory, { permissions }]) =>
      runtime.store.get().instances[directory] ? [] : permissions.map(({ sessionID }) => ({ directory, sessionID })),
    );
    const [first] = others;
    if (!first) return ofOpenProjects;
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
