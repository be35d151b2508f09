import type { BrowserUseActivity, OstrelBridge } from "@ostrel/protocol/bridge";
import { adjustPerformanceAuditGauge, bumpPerformanceAuditCount } from "../../util/audit";
import { getDesktopBridge } from "../../util/bridge";

/** What the agent does in the built-in browser, as the host tells it. */

type ActivityListener = (activity: BrowserUseActivity) => void;
type SubscribeActivity = OstrelBridge["onBrowserUseActivity"];

/** All views of the page share one subscription to the host. */
const listenersByBrowser = new Map<string, Set<ActivityListener>>();
const allListeners = new Set<ActivityListener>();
let subscription: { readonly source: SubscribeActivity; readonly stop: () => void } | undefined;

function deliver(activity: BrowserUseActivity): void {
  const { browserID } = activity.request;
  bumpPerformanceAuditCount("browserActivityEvents", browserID);
  for (const listener of [...allListeners, ...(listenersByBrowser.get(browserID) ?? [])]) listener(activity);
}

function stopSubscription(): void {
  if (!subscription) return;
  subscription.stop();
  subscription = undefined;
  adjustPerformanceAuditGauge("activeBrowserActivitySubscriptions", "", -1);
}

function updateSubscription(): void {
  if (allListeners.size === 0 && listenersByBrowser.size === 0) {
    stopSubscription();
    return;
  }
  const source = getDesktopBridge()?.onBrowserUseActivity;
  if (!source || subscription?.source === source) return;
  stopSubscription();
  subscription = { source, stop: source(deliver) };
  adjustPerformanceAuditGauge("activeBrowserActivitySubscriptions", "", 1);
}

export function subscribeBrowserUseActivity(browserID: string, listener: ActivityListener): () => void {
  const listeners = listenersByBrowser.get(browserID) ?? new Set();
  listenersByBrowser.set(browserID, listeners.add(listener));
  updateSubscription();
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0 && listenersByBrowser.get(browserID) === listeners) listenersByBrowser.delete(browserID);
    updateSubscription();
  };
}

export function subscribeAllBrowserUseActivity(listener: ActivityListener): () => void {
  allListeners.add(listener);
  updateSubscription();
  return () => {
    allListeners.delete(listener);
    updateSubscription();
  };
}
