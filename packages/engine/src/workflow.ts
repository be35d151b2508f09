import type { ServerResponse } from "node:http";
import { asPlainRecord } from "@ostrel/protocol/records";
import {
  isTerminalWorkflowStatus,
  normalizeWorkflowCommand,
  type WorkflowActivityPhase,
  WorkflowClientError,
  type WorkflowCommand,
  type WorkflowNode,
  type WorkflowNodeActivity,
  type WorkflowNodeSpec,
  type WorkflowRun,
  type WorkflowRunSummary,
  type WorkflowSnapshotEvent,
  type WorkflowStreamEvent,
} from "@ostrel/protocol/workflow";
import { describeDelegation } from "./delegation";
import { evidenceOf } from "./evidence";
import { type Call, HttpError, queryNumber, type Routes, STREAMED } from "./http";
import type { EventHub } from "./hub";
import { createID, createMessageID } from "./ids";
import type { WorkflowStep } from "./steps";
import type { Session, Store, StoredRun } from "./store";
import { usageOf } from "./summary";
import { talk } from "./talk";
import { lastResult } from "./tasks";
import type { PreparedCall } from "./tools";
import type { Turn, Turns } from "./turns";
import {
  childrenOf,
  INVALID_JSON,
  interrupted,
  isNodeDone,
  parseJson,
  retried,
  revisePlan,
  withDelivery,
  withoutPending,
} from "./workflowPlan";

const HEARTBEAT_MS = 5_000;
const MAX_SUMMARIES = 512;
const CONCURRENCY = 2;

export interface Workflows {
  /** Starts a run whose nodes play as soon as those before them are done. */
  start(turn: Turn, step: WorkflowStep): Promise<PreparedCall>;
  /** Shows that a node waits for the user, as long as this answer of its session is open. */
  showAsking<T>(session: Session, answer: Promise<T>): Promise<T>;
  routes: Routes;
  /** For tests: send any event into the streams, or leave out the next snapshots. */
  testRoutes: Routes;
}

export interface WorkflowParts {
  store: Store;
  hub: EventHub;
  turns: Turns;
}

interface Owned {
  session: Session;
  stored: StoredRun;
}

export function createWorkflows({ store, hub, turns }: WorkflowParts): Workflows {
  const readers = new Map<ServerResponse, string>();
  /** How many of the next snapshots are kept from the streams, for tests. */
  let lost = 0;

  function send(response: ServerResponse, event: WorkflowStreamEvent): void {
    response.write(`data: ${JSON.stringify(event)}\n\n`);
  }

  function sendActivity(response: ServerResponse, runID: string, nodeID: string, activity: WorkflowNodeActivity): void {
    const { attemptID, version } = activity;
    // An activity without a version is in the snapshot already.
    if (attemptID === undefined || version === undefined) return;
    send(response, { protocolVersion: 1, type: "workflow.activity", runID, nodeID, ...activity, attemptID, version });
  }

  function sendHeartbeat(response: ServerResponse, runID: string): void {
    const headRevision = find(runID)?.stored.run.revision ?? 0;
    send(response, { protocolVersion: 1, type: "workflow.heartbeat", headRevision });
  }

  const heartbeat = setInterval(() => {
    for (const [response, runID] of readers) sendHeartbeat(response, runID);
  }, HEARTBEAT_MS);
  heartbeat.unref();

  function find(runID: string | undefined): Owned | undefined {
    for (const session of store.sessions.values()) {
      const stored = session.runs.find((each) => each.run.id === runID);
      if (stored) return { session, stored };
    }
    return undefined;
  }

  function ownedBy(call: Call): Owned {
    const owned = find(call.params.id);
    if (!owned) throw new HttpError(404, "This workflow run doesn't exist");
    return owned;
  }

  /** Every change gives a new snapshot with the next revision. */
  function update({ session, stored }: Owned, kind: string, change: Partial<WorkflowRun>, nodeID?: string): void {
    const now = Date.now();
    stored.run = { ...stored.run, ...change, revision: stored.run.revision + 1, updatedAt: now };
    const { id: runID, revision, planVersion, reason } = stored.run;
    const event: WorkflowSnapshotEvent = {
      protocolVersion: 1,
      runID,
      revision,
      planVersion,
      kind,
      reason,
      createdAt: now,
      ...(nodeID === undefined ? {} : { nodeID }),
      snapshot: stored.run,
    };
    stored.history.push(event);
    if (lost > 0) lost -= 1;
    else for (const [response, wanted] of readers) if (wanted === runID) send(response, event);
    const type = revision === 1 ? "workflow.started" : "workflow.updated";
    hub.publish(session.info.directory, type, { sessionID: session.info.id, runID });
    store.changed(session);
  }

  function updateNode(owned: Owned, kind: string, nodeID: string, change: Partial<WorkflowNode>): void {
    const nodes = owned.stored.run.nodes.map((node) => (node.id === nodeID ? { ...node, ...change } : node));
    update(owned, kind, { nodes }, nodeID);
  }

  /** A step's activity is sent, but doesn't give the run a new revision. */
  function updateActivity({ session, stored }: Owned, nodeID: string, phase: WorkflowActivityPhase): void {
    const { run } = stored;
    const node = run.nodes.find((each) => each.id === nodeID);
    if (!node?.activity?.attemptID) return;
    const { attemptID, version = 0 } = node.activity;
    const activity = { ...node.activity, attemptID, version: version + 1, phase, updatedAt: Date.now() };
    stored.run = { ...run, nodes: run.nodes.map((each) => (each === node ? { ...node, activity } : each)) };
    for (const [response, wanted] of readers) if (wanted === run.id) sendActivity(response, run.id, nodeID, activity);
    store.changed(session);
  }

  /** Starts what can go on, or ends the run when nothing is left. */
  function advance(owned: Owned): void {
    const isRunning = () => owned.stored.run.nodes.some((node) => node.status === "running");
    const { status, nodes, plan } = owned.stored.run;
    if (status === "pausing" && !isRunning()) update(owned, "run.paused", { status: "paused" });
    if (status !== "running") return;
    const failed = nodes.find((node) => node.status === "failed");
    if (failed) {
      if (!isRunning()) update(owned, "run.failed", { status: "failed", reason: failed.error ?? "" });
      return;
    }
    const ready = nodes.filter(
      ({ status, spec }) => status === "pending" && (spec.dependencies ?? []).every((id) => isNodeDone(nodes, id)),
    );
    const expansion = ready.find(({ spec }) => spec.kind === "expand");
    const expanded = nodes.find(
      ({ status, children = [] }) => status === "waiting" && children.every((id) => isNodeDone(nodes, id)),
    );
    if (expansion || expanded) {
      if (expansion) expand(owned, expansion);
      else if (expanded) updateNode(owned, "node.succeeded", expanded.id, { status: "succeeded" });
      advance(owned);
      return;
    }
    const free = (plan.concurrency ?? 1) - nodes.filter((node) => node.status === "running").length;
    for (const node of ready.slice(0, Math.max(0, free))) void runNode(owned, node);
    if (!isRunning()) finish(owned);
  }

  /** Makes a step for each entry of another one's result. They play what the expansion was given. */
  function expand(owned: Owned, node: WorkflowNode): void {
    const { run, artifacts, steps } = owned.stored;
    const children = childrenOf(run, artifacts, node);
    if (!children) {
      updateNode(owned, "node.failed", node.id, { status: "failed", error: INVALID_JSON });
      return;
    }
    const ids = children.map(({ id }) => id);
    const own = steps[node.id];
    if (own) for (const id of ids) steps[id] = own;
    const nodes = run.nodes.map((each) =>
      each === node ? { ...node, status: "waiting" as const, children: ids } : each,
    );
    update(owned, "node.expanded", { nodes: [...nodes, ...children] }, node.id);
  }

  async function runNode(owned: Owned, node: WorkflowNode): Promise<void> {
    const { session, stored } = owned;
    const { directory, projectID } = session.info;
    const child = store.create({
      id: `ses_workflow_${createID("ses").slice(4)}`,
      directory,
      projectID,
      parentID: session.info.id,
      title: node.spec.title,
    });
    const number = node.attempts.length + 1;
    const { requirementsVersion, originMessageID } = stored.run;
    const origin = session.messages.find((message) => message.info.id === originMessageID)?.info;
    const attempt = {
      id: createID("wf"),
      number,
      status: "running" as const,
      startedAt: Date.now(),
      requirementsVersion,
      childSessionID: child.info.id,
      ...(origin ? describeDelegation(origin, { kind: "workflow", profile: "build" }) : {}),
    };
    const activity = { text: node.spec.title, updatedAt: Date.now(), attemptID: attempt.id, phase: "working" as const };
    updateNode(owned, "node.started", node.id, { status: "running", attempts: [...node.attempts, attempt], activity });

    const task = node.spec.kind === "agent" ? node.spec.prompt : node.spec.title;
    const prompt = [task, ...stored.run.requirements].join("\n\n");
    const steps = stored.steps[node.id] ?? talk(task);
    await turns.accept(child, {
      parts: [{ type: "text", text: prompt }],
      info: { turn: "intent" },
      // A retry leaves the failing steps out, so that it succeeds.
      steps: number === 1 ? steps : steps.filter((step) => !("fail" in step)),
    });
    await turns.settled(child);
    endNode(owned, node.id, attempt.id, child);
  }

  function endNode(owned: Owned, nodeID: string, attemptID: string, child: Session): void {
    const { stored } = owned;
    const node = stored.run.nodes.find((each) => each.id === nodeID);
    if (!node || !store.sessions.has(owned.session.info.id)) return;
    const { text, error: failure } = lastResult(child);
    const format = (node.spec.kind === "agent" && node.spec.format) || "text";
    const error = failure ?? (format === "json" && parseJson(text) === undefined ? INVALID_JSON : undefined);
    const cancelled = stored.run.status === "cancelling";
    const ended = error === undefined ? ("succeeded" as const) : ("failed" as const);
    const status = cancelled ? ("cancelled" as const) : ended;
    const finishedAt = Date.now();
    const artifactID = status === "succeeded" ? createID("wf") : undefined;
    if (artifactID !== undefined) {
      const metadata = evidenceOf(child);
      stored.artifacts.push({
        ...{ id: artifactID, runID: stored.run.id, nodeID, attemptID, format, content: text, createdAt: finishedAt },
        ...(metadata ? { metadata } : {}),
      });
    }
    const result = {
      ...(error === undefined ? {} : { error }),
      ...(artifactID === undefined ? {} : { artifactID }),
    };
    const attempts = node.attempts.map((attempt) =>
      attempt.id === attemptID
        ? { ...attempt, ...result, status, finishedAt, retryable: status === "failed", usage: usageOf(child) }
        : attempt,
    );
    updateNode(owned, `node.${status}`, nodeID, { status, attempts, ...result });
    const isLast = stored.run.nodes.every(({ id }) => isNodeDone(stored.run.nodes, id));
    if (artifactID !== undefined && node.spec.deliver && !isLast) {
      const deliveries = withDelivery(stored.run, { ...node, artifactID }, "stage");
      update(owned, "stage.delivered", { deliveries }, nodeID);
    }
    if (!cancelled) advance(owned);
    else if (!stored.run.nodes.some((each) => each.status === "running")) {
      update(owned, "run.cancelled", { status: "cancelled", nodes: withoutPending(stored.run) });
    }
  }

  /** Hands the results to the session, which answers with a summary. */
  function finish(owned: Owned): void {
    const { session, stored } = owned;
    const last = stored.run.nodes.find(({ id }) => id === stored.artifacts.at(-1)?.nodeID);
    const deliveries = last ? withDelivery(stored.run, last, "final") : stored.run.deliveries;
    update(owned, "run.succeeded", { status: "succeeded", reason: "", deliveries });
    const { id, revision, title, originMessageID } = stored.run;
    const results = stored.artifacts.map((artifact) => artifact.content).join("\n\n");
    const owner = originMessageID === undefined ? {} : { turnOwner: { messageID: originMessageID } };
    stored.reportID = createMessageID();
    turns.post(session, {
      messageID: stored.reportID,
      parts: [{ type: "text", synthetic: true, text: `<!-- orvane-workflow-report:${id}:${revision} -->\n${results}` }],
      info: { turn: "continuation", ...owner },
      steps: [{ say: `The workflow “${title}” is done.\n\n${stored.artifacts.at(-1)?.content ?? ""}` }],
    });
  }

  async function command(owned: Owned, wanted: WorkflowCommand): Promise<void> {
    const { stored } = owned;
    const { run } = stored;
    const refuse = (message: string) => new HttpError(400, message);
    const resume = () => {
      update(owned, "run.resumed", { status: "running", reason: "", nodes: run.nodes.map(retried) });
      advance(owned);
    };
    switch (wanted.type) {
      case "pause":
        if (run.status !== "running") throw refuse("The workflow isn't running");
        update(owned, "run.pausing", { status: "pausing", reason: "Paused by the user" });
        return advance(owned);
      case "resume":
      case "continue":
        if (run.status === "running" || run.status === "succeeded" || run.status === "cancelled") {
          throw refuse("The workflow can't be resumed");
        }
        return resume();
      case "retry": {
        const node = run.nodes.find((each) => each.id === wanted.nodeID);
        if (node?.status !== "failed" && node?.status !== "interrupted") throw refuse("This step needs no retry");
        return resume();
      }
      case "cancel":
        if (isTerminalWorkflowStatus(run.status) && run.status !== "failed") throw refuse("The workflow has ended");
        return cancel(owned);
      case "requirements.append": {
        const requirements = [...run.requirements, wanted.text];
        return update(owned, "requirements.appended", {
          requirements,
          requirementsVersion: run.requirementsVersion + 1,
        });
      }
      case "plan.revise":
        update(owned, "plan.revised", revisePlan(run, wanted));
        return advance(owned);
    }
  }

  async function cancel(owned: Owned): Promise<void> {
    const { run } = owned.stored;
    const running = run.nodes.filter((node) => node.status === "running");
    const children = running.flatMap((node) => store.sessions.get(node.attempts.at(-1)?.childSessionID ?? "") ?? []);
    const reason = "Cancelled by the user";
    if (children.length === 0) {
      return update(owned, "run.cancelled", { status: "cancelled", reason, nodes: withoutPending(run) });
    }
    update(owned, "run.cancelling", { status: "cancelling", reason });
    await Promise.all(children.map(turns.abort));
  }

  // What ran when the program died waits to be resumed.
  for (const session of store.sessions.values()) {
    for (const stored of session.runs) {
      const { run } = stored;
      if (run.status !== "running" && run.status !== "pausing" && run.status !== "cancelling") continue;
      const reason = "Workflow owner stopped; state was recovered as interrupted. Refresh the revision before resuming";
      update({ session, stored }, "run.interrupted", {
        status: "interrupted",
        reason,
        nodes: run.nodes.map(interrupted),
      });
    }
  }

  return {
    async showAsking(session, answer) {
      const { parentID } = session.info;
      const parent = parentID === undefined ? undefined : store.sessions.get(parentID);
      for (const stored of parent?.runs ?? []) {
        const node = stored.run.nodes.find((each) => each.attempts.at(-1)?.childSessionID === session.info.id);
        if (!parent || node?.status !== "running") continue;
        const owned = { session: parent, stored };
        updateActivity(owned, node.id, "awaiting-approval");
        return answer.finally(() => updateActivity(owned, node.id, "working"));
      }
      return answer;
    },

    async start({ session, user }, { workflow: { title, nodes: wanted, run: facts } }) {
      return {
        title,
        async run() {
          const runID = createID("wf");
          const now = Date.now();
          const specs = wanted.map(
            (node, index): WorkflowNodeSpec => ({
              id: `step-${index + 1}`,
              title: node.title,
              ...(index === 0 ? {} : { dependencies: [`step-${index}`] }),
              ...(index === wanted.length - 1 ? { deliver: true } : {}),
              ...(node.expand
                ? { kind: "expand", ...node.expand }
                : { kind: "agent", prompt: node.title, ...node.spec }),
            }),
          );
          const run: WorkflowRun = {
            protocolVersion: 1,
            id: runID,
            sessionID: session.info.id,
            directory: session.info.directory,
            title,
            revision: 0,
            planVersion: 1,
            status: "running",
            plan: { nodes: specs, concurrency: CONCURRENCY, maxAttempts: 5 },
            nodes: specs.map((spec) => ({ id: spec.id, spec, status: "pending", planVersion: 1, attempts: [] })),
            deliveries: [],
            requirements: [],
            requirementsVersion: 1,
            createdAt: now,
            updatedAt: now,
            originMessageID: user.id,
            reason: "",
            ...facts,
          };
          const steps = Object.fromEntries(specs.map((spec, index) => [spec.id, wanted[index]?.steps ?? []]));
          const stored: StoredRun = { run, history: [], artifacts: [], commands: [], steps };
          session.runs.push(stored);
          update({ session, stored }, "run.started", {});
          advance({ session, stored });
          return { output: { runID, ok: true }, metadata: { workflowID: runID } };
        },
      };
    },

    routes: {
      "GET /workflow/activity": (call) => {
        const limit = queryNumber(call, "limit", 256, 1, MAX_SUMMARIES);
        const skip = queryNumber(call, "after", 0, 0, Number.MAX_SAFE_INTEGER);
        const all = store
          .inDirectory(call.directory)
          .flatMap((session) => session.runs.map((stored) => summarize(session, stored)));
        const next = skip + limit < all.length ? { next: String(skip + limit) } : {};
        return { protocolVersion: 1, runs: all.slice(skip, skip + limit), ...next };
      },
      "GET /workflow": ({ query }) => ({
        runs: store.get(query.get("sessionID") ?? "").runs.map((stored) => stored.run),
      }),
      "GET /workflow/:id": (call) => ownedBy(call).stored.run,
      "GET /workflow/:id/history": (call) => {
        const after = queryNumber(call, "after", 0, 0, Number.MAX_SAFE_INTEGER);
        return { events: ownedBy(call).stored.history.filter((event) => event.revision > after) };
      },
      "GET /workflow/:id/artifact/:artifactID": (call) => {
        const found = ownedBy(call).stored.artifacts.find((artifact) => artifact.id === call.params.artifactID);
        if (!found) throw new HttpError(404, "This result doesn't exist");
        return found;
      },
      "POST /workflow/:id/command": async (call) => {
        const owned = ownedBy(call);
        const { commandID, expectedRevision, ...body } = asPlainRecord(call.body.command) ?? {};
        if (typeof commandID !== "string") throw new HttpError(400, "The command needs a commandID");
        if (owned.stored.commands.includes(commandID)) return owned.stored.run;
        if (expectedRevision !== owned.stored.run.revision) throw new HttpError(409, "The workflow has moved on");
        await command(owned, readCommand(body));
        owned.stored.commands.push(commandID);
        const { run } = owned.stored;
        await store.save(owned.session);
        return run;
      },
      "GET /workflow/:id/events": (call) => {
        const { stored } = ownedBy(call);
        const { response } = call;
        const after = queryNumber(call, "after", 0, 0, Number.MAX_SAFE_INTEGER);
        response.writeHead(200, { "content-type": "text/event-stream" });
        for (const event of stored.history) if (event.revision > after) send(response, event);
        for (const { id, activity } of stored.run.nodes) {
          if (activity) sendActivity(response, stored.run.id, id, activity);
        }
        // Tells the reader at once that it has everything.
        sendHeartbeat(response, stored.run.id);
        readers.set(response, stored.run.id);
        response.on("close", () => readers.delete(response));
        return STREAMED;
      },
    },

    testRoutes: {
      "POST /test/workflow": ({ body: { lose, event } }) => {
        if (typeof lose === "number") lost = lose;
        if (event) for (const response of readers.keys()) response.write(`data: ${JSON.stringify(event)}\n\n`);
      },
    },
  };
}

function readCommand(body: object): WorkflowCommand {
  try {
    return normalizeWorkflowCommand(body);
  } catch (error) {
    if (error instanceof WorkflowClientError) throw new HttpError(400, error.message);
    throw error;
  }
}

function summarize(session: Session, { run, reportID }: StoredRun): WorkflowRunSummary {
  const { id, sessionID, directory, status, revision, createdAt, updatedAt, originMessageID, reason } = run;
  const origin = originMessageID === undefined ? {} : { originMessageID };
  // The report waits while the session is busy with something else.
  const report = session.messages.findIndex((message) => message.info.id === reportID);
  const pendingDelivery =
    report >= 0 && !session.messages.slice(report).some((message) => message.info.parentID === reportID);
  return { id, sessionID, directory, status, revision, createdAt, updatedAt, ...origin, pendingDelivery, reason };
}
