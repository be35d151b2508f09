import { isPlainRecord } from "@ostrel/protocol/records";
import type { Updater } from "@ostrel/shell/port";
import { parse } from "yaml";
import { type Environment, readUpdateSettings } from "../util/environment";
import { readSmallFile } from "../util/files";
import { LOOPBACK_HOSTS } from "../util/http";

const MAX_FEED_FILE_BYTES = 64 * 1024;
const UPDATE_CHANNEL_RE = /^[a-z0-9][a-z0-9._-]*$/;

export interface StableFeed {
  readonly provider: "generic";
  readonly url: string;
  readonly channel: string;
}

const isChannel = (channel: string) => UPDATE_CHANNEL_RE.test(channel) && !channel.startsWith("pack.");

/** An address without user name, query and fragment; plain http only on this machine and when the settings allow it. */
function feedAddress(text: string, env: Environment): URL {
  const url = new URL(text);
  const isLocal = url.protocol === "http:" && LOOPBACK_HOSTS.has(url.hostname);
  if (url.protocol !== "https:" && !(isLocal && readUpdateSettings(env).allowInsecureFeed)) {
    throw new Error("OSTREL_FULL_OTA_BASE_URL must use HTTPS");
  }
  if (url.username || url.password || url.search || url.hash) throw new Error("invalid OSTREL_FULL_OTA_BASE_URL");
  return url;
}

/** Applies feed and channel of the settings to the updater. Invalid ones throw. */
export function configureFullAppUpdater(updater: Updater, env: Environment): void {
  const { feedURL, feedChannel: channel } = readUpdateSettings(env);
  if (channel && !isChannel(channel)) throw new Error(`invalid OSTREL_FULL_OTA_CHANNEL: ${channel}`);
  if (feedURL) {
    const url = feedAddress(feedURL, env).href.replace(/\/+$/, "");
    updater.setFeedURL({ provider: "generic", url, ...(channel && { channel }) });
  }
  if (channel) updater.channel = channel;
  updater.allowDowngrade = false; // setting `channel` switches it on
}

/**
 * The public feed that every check starts with. An installed beta names the beta feed in its file: then the public feed
 * beside that one is used.
 */
export async function readStableUpdateFeed(file: string, env: Environment): Promise<StableFeed> {
  const { feedURL, feedChannel } = readUpdateSettings(env);
  const feed: unknown = feedURL
    ? { provider: "generic", url: feedURL }
    : parse((await readSmallFile(file, MAX_FEED_FILE_BYTES)).toString("utf8"));
  if (!isPlainRecord(feed) || feed["provider"] !== "generic" || typeof feed["url"] !== "string") {
    throw new Error("The update feed is invalid");
  }
  const url = feedAddress(feed["url"], env);
  const channel = feedChannel || (feed["channel"] ?? "latest");
  if (typeof channel !== "string" || !isChannel(channel)) throw new Error("The update channel is invalid");
  const isBeta = /\/beta\/?$/.test(url.pathname);
  if (isBeta) url.pathname = url.pathname.replace(/\/beta\/?$/, "/latest");
  return { provider: "generic", url: url.href, channel: isBeta || channel === "beta" ? "latest" : channel };
}
