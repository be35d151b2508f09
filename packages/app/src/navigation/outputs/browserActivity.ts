import type { BrowserUseActivity } from "@ostrel/protocol/bridge";
import { isPlainRecord } from "@ostrel/protocol/records";
import { useEffect, useState } from "react";
import { subscribeAllBrowserUseActivity } from "../../activity/model/browserActivity";
import { translatePhrase } from "../../i18n/translate";
import { normalizeLink } from "../../thread/models/outputs/answerLinks";

/** What the agent does in the built-in browser, as far as it's worth a row. */
export interface BrowserActivityItem {
  readonly key: string;
  readonly action: BrowserUseActivity["request"]["action"];
  readonly phase: BrowserUseActivity["phase"];
  readonly url?: string | undefined;
  readonly label: string;
  readonly detail?: string | undefined;
}

const MAX_ITEMS = 8;

const FAILURES: Readonly<Record<BrowserActivityItem["action"], string>> = {
  navigate: "网页打开失败",
  screenshot: "页面截图失败",
  inspect: "页面读取失败",
  click: "页面点击失败",
  type: "页面输入失败",
  key: "页面按键失败",
  scroll: "页面滚动失败",
};

/** The page's file name, else its host. */
export function pageLabelForUrl(url: string): string {
  try {
    const { protocol, pathname, host } = new URL(url);
    const name = decodeURIComponent(pathname).split("/").filter(Boolean).at(-1);
    if (protocol === "file:") return name ?? translatePhrase("本地页面");
    return name && !/^index\.html?$/.test(name) ? name : host || url;
  } catch {
    return url;
  }
}

export function formatByteSize(bytes: number): string {
  if (bytes < 1024) return `${Math.max(0, Math.floor(bytes))} B`;
  const [value, unit] = bytes < 1024 ** 2 ? [bytes / 1024, "KB"] : [bytes / 1024 ** 2, "MB"];
  return `${Math.round(value * 10) / 10} ${unit}`;
}

const textOf = (value: unknown): string | undefined => (typeof value === "string" && value.trim()) || undefined;

function screenshotDetail({ width, height, bytes }: Readonly<Record<string, unknown>>): string | undefined {
  const facts = [
    ...(Number.isFinite(width) && Number.isFinite(height) ? [`${width} × ${height}`] : []),
    ...(typeof bytes === "number" && Number.isFinite(bytes) ? [formatByteSize(bytes)] : []),
  ];
  return facts.length > 0 ? facts.join(" · ") : undefined;
}

function toBrowserActivityItem({ request, phase, result, error }: BrowserUseActivity): BrowserActivityItem | undefined {
  const { browserID, action } = request;
  const reply = isPlainRecord(result) ? result : {};
  const url = textOf(action === "navigate" ? request.url : reply["url"]);
  const item = (label: string, detail?: string) => ({
    key: `${browserID}:${action}:${url ? normalizeLink(url) : action}`,
    action,
    phase,
    url,
    label,
    detail,
  });
  if (phase === "error") {
    return item(translatePhrase(FAILURES[action]), textOf(error?.message) ?? translatePhrase("浏览器操作失败"));
  }
  if (action === "navigate") {
    const title = phase === "finish" ? textOf(reply["title"]) : undefined;
    const unnamed = phase === "start" ? "正在打开网页" : "网页已打开";
    return item(title ?? (url ? pageLabelForUrl(url) : translatePhrase(unnamed)));
  }
  return action === "screenshot" && phase === "finish"
    ? item(translatePhrase("页面截图"), screenshotDetail(reply))
    : undefined;
}

/** The newest first; what is done anew replaces its older row. */
export function mergeBrowserActivity(
  items: readonly BrowserActivityItem[],
  activity: BrowserUseActivity,
  limit: number = MAX_ITEMS,
): readonly BrowserActivityItem[] {
  const item = toBrowserActivityItem(activity);
  return item ? [item, ...items.filter(({ key }) => key !== item.key)].slice(0, limit) : items;
}

export function useBrowserActivity(sessionID: string | undefined): readonly BrowserActivityItem[] {
  const [items, setItems] = useState<readonly BrowserActivityItem[]>([]);
  useEffect(() => {
    if (!sessionID) return;
    const stop = subscribeAllBrowserUseActivity((activity) => {
      setItems((last) => mergeBrowserActivity(last, activity));
    });
    return () => {
      stop();
      setItems([]);
    };
  }, [sessionID]);
  return items;
}
