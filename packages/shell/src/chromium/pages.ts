import type { Guest, MenuRequest, PageEvents, Point, Sender, Window } from "../port";
import type { Session } from "./browser";
import { createEmitter, type Emitter } from "./emitter";
import { watchHealth } from "./health";
import { keyEvent } from "./keys";
import type { MessageRouter } from "./messages";
import { createNavigation, type Navigation } from "./navigation";
import { type FromPage, type MenuReport, type PageSettings, pack, type ToPage, unpack } from "./page/channel";
import type { Evaluated, TargetInfo } from "./protocol";

/** The adapter's two scripts, as they were built. */
export interface PageScripts {
  own: string;
  main: string;
}
export interface PageOptions {
  scripts: PageScripts;
  settings: PageSettings;
  /** The bridge script's text, "" without one */
  bridge: string;
  messages: MessageRouter;
  window(): Window | null;
  /** What makes a page a guest: it has a zoom, and a clipboard that isn't its browser's */
  guest?: {
    setZoom(factor: number): Promise<void>;
    edit(command: string): void;
    acted(): void;
    /** How many pixels of the view, in which the browser takes input, make one of the page */
    viewScale(): number;
    /** Where the user's pointer is, in the page's own pixels */
    pointer(): Point;
  };
  /** What a page's own world tells about anything but messages and navigation */
  heard(report: FromPage): void;
  /** A new document takes messages from now on */
  ready?(): void;
  loopbackName?: string | undefined;
}
/** A page as the adapter's other files see it. */
export interface DrivenPage
  extends Guest,
    Pick<Emitter<PageEvents>, "emit">,
    Pick<Navigation, "hasFrame" | "mayNavigate" | "wish"> {
  /** The target's session, once there is one. Rejects when there never will be */
  readonly session: Promise<Session>;
  /** Does something with the session, unless there never will be one */
  whenOpen(act: (session: Session) => void): void;
  /** Takes the page's target, which still waits to be resumed */
  attach(session: Session, target: TargetInfo): void;
  /** Takes a frame of the page that has a process of its own */
  attachFrame(session: Session): void;
  tell(...message: ToPage): void;
  /** Resolves with true once the page has taken the message; false: there is no document to take it */
  deliver(...message: ToPage): Promise<boolean>;
  /** Runs code in the adapter's own world of the page */
  runInOwnWorld(expression: string): Promise<unknown>;
  /** One of Chromium's editing commands, where the page has its focus */
  edit(command: string): void;
  /** Like `edit`, but with the clipboard of the page's own browser */
  runCommand(command: string): void;
  noteZoom(zoom: number): void;
  end(): void;
}

const OWN_WORLD = "shell";
/** Whole characters, also those of two units */
const MESSAGE_PIECE = /.{1,250000}/gsu;
/** No content policy covers these connections: a document that is shown in a frame could send out what it holds. */
const NO_CALLS = "delete globalThis.RTCPeerConnection; delete globalThis.webkitRTCPeerConnection;";

let lastPageId = 0;
const requests = new WeakMap<object, DrivenPage>();

/** The page in which the user asked for a menu. */
export const pageOfRequest = (request: object): DrivenPage | undefined => requests.get(request);

export function createPage(options: PageOptions): DrivenPage {
  const { scripts, settings, messages, guest } = options;
  const events = createEmitter<PageEvents>();
  lastPageId += 1;
  const id = lastPageId;
  let alive = true;
  let zoom = 1;

  let take: (session: Session) => void = () => {};
  let refuse: (error: Error) => void = () => {};
  const session = new Promise<Session>((resolve, reject) => {
    take = resolve;
    refuse = reject;
  });
  const whenOpen: DrivenPage["whenOpen"] = (act) => void session.then(act, () => {});
  whenOpen(() => {});
  const { application } = settings;
  const navigation = createNavigation({ application, loopbackName: options.loopbackName, session, events });

  // ---- the adapter's own world, in each frame

  let mainSession: Session | null = null;
  /** Its context in the main frame */
  let ownContext: number | null = null;
  /** Messages keep their order: the next one is sent when the one before has been. */
  let sent: Promise<unknown> = Promise.resolve();
  const contexts = new Map<Session, Set<number>>();
  const stands = (target: Session, context: number) => alive && contexts.get(target)?.has(context) === true;

  function enterFrames(target: Session): void {
    const own = new Set<number>();
    contexts.set(target, own);
    const leave = () => {
      own.clear();
      if (target === mainSession) ownContext = null;
    };
    target.on("Runtime.executionContextCreated", ({ context }) => {
      if (context.name !== OWN_WORLD) return;
      own.add(context.id);
      if (target !== mainSession || context.auxData?.frameId !== navigation.mainFrame) return;
      ownContext = context.id;
      sent = Promise.resolve();
      options.ready?.();
    });
    target.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
      own.delete(executionContextId);
      if (target === mainSession && executionContextId === ownContext) ownContext = null;
    });
    target.on("Runtime.executionContextsCleared", leave);
    target.on("Inspector.targetCrashed", leave);
    void target.ended.then(() => contexts.delete(target));
    target.on("Runtime.bindingCalled", ({ payload, executionContextId }) =>
      hear(JSON.parse(payload), target, executionContextId),
    );
    target.tell("Page.enable");
    target.tell("Runtime.enable");
    navigation.watchFrames(target);
    target.tell("Page.addScriptToEvaluateOnNewDocument", { source: scripts.main });
    if (application) target.tell("Page.addScriptToEvaluateOnNewDocument", { source: NO_CALLS, runImmediately: true });
    target.tell("Runtime.addBinding", { name: "shellSend", executionContextName: OWN_WORLD });
    const script = `globalThis.shellSettings = ${JSON.stringify(settings)};\n${scripts.own}\n${options.bridge}`;
    target.tell("Page.addScriptToEvaluateOnNewDocument", {
      source: `if (location.href !== ${JSON.stringify(navigation.firstAddress)}) {\n${script}\n}`,
      worldName: OWN_WORLD,
      // A frame with a process of its own can have its first document before it comes here.
      runImmediately: true,
    });
    target.tell("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  }

  function hear(report: FromPage, target: Session, context: number): void {
    const main = target === mainSession && context === ownContext;
    if (report[0] === "menu") void requestMenu(report[1], target, context);
    else if (report[0] === "focus") options.heard(report);
    // In the application an inner frame shows a foreign document, which leads nowhere.
    else if (report[0] === "open" && (main || !application)) navigation.wish(report[1]);
    else if (!main)
      return; // An inner frame has no bridge, and tells only what a page can't see from outside.
    else if (report[0] === "navigate") {
      if (navigation.mayNavigate(report[1])) target.tell("Page.navigate", { url: report[1] });
    } else if (report[0] === "invoke") {
      const [, request, channel, values] = report;
      void messages.answer(channel, senderOf(context), unpack(values)).then((outcome) => {
        if (context === ownContext) tell("reply", request, outcome);
      });
    } else if (report[0] === "send") messages.take(report[1], senderOf(context), unpack(report[2]));
    else if (report[0] === "path") void tellPath(target, report[1], context);
    else if (report[0] === "key") events.emit("key", { type: report[1], key: report[2] });
    else options.heard(report);
  }

  function senderOf(context: number): Sender {
    return {
      page,
      window: options.window(),
      url: navigation.url,
      mainFrame: true,
      get current() {
        return alive && context === ownContext;
      },
    };
  }

  async function tellPath(target: Session, request: number, contextId: number): Promise<void> {
    let path = "";
    try {
      const file = await target.send("Runtime.evaluate", { expression: `shellFiles.get(${request})`, contextId });
      if (file.result.objectId) path = (await target.send("DOM.getFileInfo", { objectId: file.result.objectId })).path;
    } catch {
      // a File that a script made has no path
    }
    if (contextId === ownContext) tell("reply", request, { value: path });
  }

  async function requestMenu(report: MenuReport, target: Session, context: number): Promise<void> {
    const { selection, editable, link, undoable, redoable, selectable } = report;
    let { x, y }: Point = report;
    if (context !== ownContext || target !== mainSession) {
      // A guest's inner frames don't know their place on the screen: the browser leaves out how large they are drawn.
      const place =
        guest?.pointer() ??
        (await runInOwnWorld(`shellPlace(${JSON.stringify(report.screen)}, ${zoom})`).catch(() => null));
      if (isPoint(place)) ({ x, y } = place);
    }
    const request: MenuRequest = {
      x,
      y,
      link,
      selection,
      editable,
      can: {
        undo: editable && undoable,
        redo: editable && redoable,
        cut: editable && selection !== "",
        copy: selection !== "",
        paste: editable,
        selectAll: selectable,
      },
      get current() {
        return stands(target, context);
      },
    };
    requests.set(request, page);
    events.emit("menu", request);
  }

  async function deliver(...message: ToPage): Promise<boolean> {
    const context = ownContext;
    const target = mainSession;
    if (context === null || !target) return false;
    const give = (piece: string, isLast: boolean) =>
      target.send("Runtime.callFunctionOn", {
        functionDeclaration: "function (...piece) { return shellTake(...piece); }",
        arguments: [{ value: piece }, { value: isLast }],
        executionContextId: context,
        awaitPromise: true,
      });
    // One piece after the other: between them the page works on, and answers when it is asked for a sign of life.
    const pieces = JSON.stringify(message).match(MESSAGE_PIECE) ?? [];
    const last = pieces.pop() ?? "";
    const sendAll = async () => {
      for (const piece of pieces) await give(piece, false);
      return { answer: give(last, true) };
    };
    const sending = sent.then(sendAll);
    sent = sending.catch(() => {}); // handled below
    try {
      await (await sending).answer;
      return true;
    } catch {
      return false;
    }
  }
  const tell = (...message: ToPage) => void deliver(...message);

  async function runInOwnWorld(expression: string): Promise<unknown> {
    if (ownContext === null) throw new Error("The page has no document");
    return evaluate(await session, expression, ownContext);
  }

  const page: DrivenPage = {
    on: events.on,
    emit: events.emit,
    id,
    get alive() {
      return alive;
    },
    get url() {
      return navigation.url;
    },
    get zoom() {
      return zoom;
    },
    load: navigation.load,
    guard: navigation.guard,
    hasFrame: navigation.hasFrame,
    mayNavigate: navigation.mayNavigate,
    wish: navigation.wish,
    run: async (code) => evaluate(await session, code),
    send: (channel, ...values) => tell("message", channel, pack(values)),
    press: (key) => whenOpen((target) => target.tell("Input.dispatchKeyEvent", keyEvent(key))),
    kill: () => whenOpen((target) => target.tell("Page.crash")),
    async setZoom(factor) {
      if (!guest) throw new Error("This page is no guest");
      await guest.setZoom(factor);
    },
    async command(method, params = {}) {
      const scale = guest?.viewScale() ?? 1;
      let inView = params;
      if (method.startsWith("Input.")) {
        guest?.acted();
        if (isPoint(params)) inView = { ...params, x: params.x * scale, y: params.y * scale };
      } else if (method === "Page.captureScreenshot" && hasClip(params)) {
        inView = { ...params, clip: { ...params.clip, scale: params.clip.scale / scale } };
      }
      return (await session).command(method, inView);
    },
    session,
    whenOpen,
    tell,
    deliver,
    runInOwnWorld,
    edit: (command) => (guest ?? { edit: page.runCommand }).edit(command),
    runCommand: (command) =>
      whenOpen((target) => target.tell("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] })),
    noteZoom(next) {
      zoom = next;
    },
    attach(target, info) {
      mainSession = target;
      navigation.follow(target, info);
      enterFrames(target);
      target.on("Inspector.targetCrashed", () => {
        navigation.abort();
        events.emit("gone", { reason: "crashed" });
      });
      // The answer to this command shows that the page's process has got all earlier ones: a document that came before
      // them would have no bridge.
      target.send("Runtime.runIfWaitingForDebugger").then(() => take(target), refuse);
      void watchHealth(target, events);
    },
    attachFrame(target) {
      enterFrames(target);
      target.tell("Runtime.runIfWaitingForDebugger");
    },
    end() {
      if (!alive) return;
      alive = false;
      ownContext = null;
      refuse(new Error("The page is gone"));
      navigation.abort();
      events.emit("destroyed");
    },
  };
  return page;
}

const isPoint = (value: unknown): value is Point =>
  typeof value === "object" && value !== null && "x" in value && typeof value.x === "number" && "y" in value;

const hasClip = (value: object): value is { clip: { scale: number } } => "clip" in value;

async function evaluate(session: Session, expression: string, contextId?: number): Promise<unknown> {
  const { result, exceptionDetails } = await session.send("Runtime.evaluate", {
    expression,
    awaitPromise: true,
    returnByValue: true,
    ...(contextId !== undefined && { contextId }),
  });
  if (exceptionDetails) throw thrownError(exceptionDetails);
  return result.value;
}

function thrownError({ text, exception }: NonNullable<Evaluated["exceptionDetails"]>): Error {
  if (!exception?.description) return new Error(exception?.value === undefined ? text : String(exception.value));
  // "TypeError: what happened", followed by the places in the page's code
  const [, name, message] =
    /^(?:Uncaught )?(\w*Error)(?:: ([\s\S]*?))?(?:\n {4}at [\s\S]*)?$/.exec(exception.description) ?? [];
  return Object.assign(new Error(message ?? exception.description), { name: name ?? "Error" });
}
