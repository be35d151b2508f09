/*
 * Turns an account's status into the reason why no task can be sent. Earlier checks win, so room
 * is looked at once the service is known to be reachable.
 */
import { translate } from "../../i18n/translate";
import { type CloudStatus, cloudQueueFullText } from "./records";

/** Why no task can be sent now; nothing when one can. Whether the account is connected is another question. */
export function cloudUnavailableReason(status: CloudStatus | undefined): string | undefined {
  if (!status) return translate("cloud.unavailable.checking");
  if (status.code === "unsupported") return translate("cloud.unavailable.engine");
  if (status.code === "not_logged_in") return translate("cloud.unavailable.login");
  if (!status.reachable) return translate("cloud.unavailable.unreachable");
  const { slots } = status;
  // With a known queue limit, busy slots alone don't block: 5 of 5 running and 1 of 3 queued gives
  // no reason, since the task can wait.
  if (slots?.queued !== undefined && slots.queueLimit !== undefined) {
    return isCloudQueueFull(status) ? cloudQueueFullText(slots.queued) : undefined;
  }
  const isFull = slots !== undefined && slots.running >= slots.limit;
  return isFull ? translate("cloud.unavailable.slots", { limit: slots.limit }) : undefined;
}

export function isCloudQueueFull(status: CloudStatus | undefined): boolean {
  const { queued, queueLimit } = status?.slots ?? {};
  // Unknown numbers count as not full.
  return queued !== undefined && queueLimit !== undefined && queued >= queueLimit;
}
