import type { MemorySource, ProjectMemoryEntry } from "@ostrel/protocol/engine";
import { asPlainRecord } from "@ostrel/protocol/records";
import { HttpError, queryNumber, type Routes } from "./http";
import { createID } from "./ids";
import { describeProject } from "./projects";
import type { Settings } from "./settings";
import type { Session, Store } from "./store";
import { visibleText } from "./summary";
import { type Tool, textOf } from "./tools";

const SOURCE_FOLDER = "rollout_summaries/";
const MAX_SOURCES = 200;

/** `remember KEY: TEXT` adds an entry to the memory of the project. */
export function memoryTool(settings: Settings): Tool {
  return async ({ session, input }) => {
    const key = textOf(input, "key");
    return {
      title: key,
      async run() {
        const { projectID, id: sessionID } = session.info;
        const entry: ProjectMemoryEntry = {
          id: createID("prt"),
          key,
          content: textOf(input, "content"),
          files: [],
          confidence: 1,
          category: "convention",
          source: { sessionID, timestamp: Date.now() },
        };
        const others = (settings.data.memories[projectID] ?? []).filter((known) => known.key !== key);
        settings.data.memories[projectID] = [...others, entry];
        await settings.save();
        return { output: JSON.stringify({ status: "queued", id: entry.id }), metadata: {} };
      },
    };
  };
}

function textOfSession(session: Session): string {
  const lines = session.messages.map(
    ({ info, parts }) => `## ${info.role === "user" ? "User" : "Agent"}\n\n${visibleText(parts)}\n`,
  );
  return `# ${session.info.title}\n\n${lines.join("\n")}`;
}

export function memoryRoutes(store: Store, settings: Settings): Routes {
  /** The finished conversations, as the sources of the personal memory. */
  function sources(): { session: Session; source: MemorySource }[] {
    return [...store.sessions.values()]
      .filter((session) => session.info.parentID === undefined && session.messages.length > 1)
      .sort((a, b) => b.info.time.updated - a.info.time.updated)
      .slice(0, MAX_SOURCES)
      .map((session) => {
        const { id, title, directory, projectID, time } = session.info;
        const filename = `${SOURCE_FOLDER}${id}.md`;
        return { session, source: { filename, title, directory, projectID, sessionID: id, updated: time.updated } };
      });
  }

  return {
    "GET /config": ({ response }) => {
      response.setHeader("x-orvane-memory-beta-control", "ready");
      response.setHeader("x-orvane-memory-beta-default", "on");
      return { memory: { enabled: true, beta: { enabled: settings.data.memoryBeta } } };
    },
    "PATCH /config": async ({ body }) => {
      const enabled = asPlainRecord(asPlainRecord(body.memory)?.beta)?.enabled;
      if (typeof enabled !== "boolean") throw new HttpError(400, "Only memory.beta.enabled can be changed");
      settings.data.memoryBeta = enabled;
      await settings.save();
      return { memory: { enabled: true, beta: { enabled: settings.data.memoryBeta } } };
    },
    "GET /project/memory": async ({ directory }) => {
      const entries = settings.data.memories[(await describeProject(directory)).id] ?? [];
      return { version: 1, updated: Math.max(0, ...entries.map((entry) => entry.source.timestamp)), entries };
    },
    "GET /memory/personal": () => {
      if (!settings.data.memoryBeta) throw new HttpError(403, "", { error: "memory_disabled" });
      const sourceCount = sources().length;
      const summary = `Conversations with the stand-in engine: ${sourceCount}`;
      return { scope: "personal", summary, state: { sourceCount, enabled: true, use: true } };
    },
    "GET /memory/personal/sources": ({ query }) => {
      const wanted = (query.get("query") ?? "").toLowerCase();
      const found = sources().filter(({ session }) => textOfSession(session).toLowerCase().includes(wanted));
      return { items: found.map(({ source }) => source) };
    },
    "GET /memory/personal/source": (call) => {
      const path = call.query.get("path") ?? "";
      const offset = queryNumber(call, "offset", 0, 0, Number.MAX_SAFE_INTEGER);
      const limit = queryNumber(call, "limit", 120, 1, 1_000);
      const found = sources().find(({ source }) => source.filename === path);
      const lines = found
        ? textOfSession(found.session)
            .split("\n")
            .slice(offset, offset + limit)
        : [];
      return { path, lineStart: offset + 1, text: lines.length > 0 ? lines.join("\n") : null };
    },
  };
}
