import { asPlainRecord, filledTexts, isPlainRecord, type PlainRecord, stringOrEmpty } from "@ostrel/protocol/records";

/** One page of the knowledge service. */
export interface KnowledgePage {
  readonly path: string;
  readonly title: string;
  readonly excerpt: string;
  readonly content?: string;
  readonly status?: string;
  readonly revision?: string;
}

/** Services name their lists differently. */
const LIST_FIELDS = ["documents", "results", "matches", "items", "hits"];

/** The page inside an entry, or the entry itself. */
function documentOf(entry: PlainRecord): PlainRecord {
  const inner = asPlainRecord(entry["document"]);
  return inner && Object.keys(inner).length > 0 ? inner : entry;
}

export function readKnowledgePageList(result: unknown): KnowledgePage[] {
  const record = asPlainRecord(result) ?? {};
  const list = Array.isArray(result)
    ? result
    : LIST_FIELDS.map((field) => record[field]).find((value) => value !== undefined && value !== null);
  if (!Array.isArray(list)) throw new Error("Nexil 返回的页面列表格式不兼容");
  return list.map((value) => {
    const entry = isPlainRecord(value) ? value : {};
    const page = documentOf(entry);
    const path = stringOrEmpty(page["path"]);
    if (path === "") throw new Error("Nexil 页面缺少路径，无法读取");
    return {
      path,
      title: stringOrEmpty(page["title"]) || path,
      excerpt: stringOrEmpty(entry["snippet"] ?? entry["excerpt"] ?? page["summary"]),
      ...filledTexts({ ...page, content: page["content"] || page["markdown"] }, "content", "status"),
      ...filledTexts({ revision: page["revision"] || entry["revision"] || record["revision"] }, "revision"),
    };
  });
}

export function readKnowledgePage(result: unknown, path: string, revision?: string): KnowledgePage {
  const record = asPlainRecord(result) ?? {};
  const page = documentOf(record);
  const content = page["content"] ?? page["markdown"];
  if (typeof content !== "string") throw new Error("Nexil 返回的页面正文格式不兼容");
  return {
    path: stringOrEmpty(page["path"]) || path,
    title: stringOrEmpty(page["title"]) || path,
    excerpt: "",
    content,
    ...filledTexts({ ...page, revision: page["revision"] || record["revision"] || revision }, "status", "revision"),
  };
}
