/** The part of Chromium's debugging protocol that this adapter uses: [parameters, result] of each command. */
export interface Commands {
  "Browser.close": [undefined, unknown];
  "Browser.getVersion": [undefined, { userAgent: string; product: string }];
  "Browser.getWindowForTarget": [undefined, { windowId: number; bounds: Bounds }];
  "Browser.setWindowBounds": [{ windowId: number; bounds: Bounds }, unknown];
  "Browser.setDownloadBehavior": [
    {
      behavior: "deny" | "allow" | "allowAndName" | "default";
      browserContextId?: string | undefined;
      downloadPath?: string;
      eventsEnabled?: boolean;
    },
    unknown,
  ];
  "Browser.cancelDownload": [{ guid: string; browserContextId?: string | undefined }, unknown];
  "Browser.grantPermissions": [
    { permissions: string[]; origin?: string; browserContextId?: string | undefined },
    unknown,
  ];
  "Browser.resetPermissions": [{ browserContextId?: string | undefined }, unknown];
  "Browser.setPermission": [{ permission: { name: string }; setting: string; origin?: string }, unknown];
  "DOM.describeNode": [{ backendNodeId: number }, { node: { attributes?: string[] } }];
  "DOM.getFileInfo": [{ objectId: string }, { path: string }];
  "DOM.getFrameOwner": [{ frameId: string }, { backendNodeId: number }];
  "DOM.setFileInputFiles": [{ files: string[]; backendNodeId: number }, unknown];
  "Emulation.setDeviceMetricsOverride": [
    {
      width: number;
      height: number;
      deviceScaleFactor: number;
      mobile: boolean;
      scale: number;
      dontSetVisibleSize: boolean;
    },
    unknown,
  ];
  "Emulation.setEmulatedMedia": [{ features: { name: string; value: string }[] }, unknown];
  "Emulation.setFocusEmulationEnabled": [{ enabled: boolean }, unknown];
  "Emulation.setVisibleSize": [{ width: number; height: number }, unknown];
  "Fetch.enable": [{ patterns: { urlPattern?: string; resourceType?: string; requestStage?: string }[] }, unknown];
  "Fetch.continueRequest": [{ requestId: string; url?: string }, unknown];
  "Fetch.failRequest": [{ requestId: string; errorReason: string }, unknown];
  "Input.dispatchKeyEvent": [KeyEvent, unknown];
  "Input.dispatchMouseEvent": [MouseEvent, unknown];
  "Input.imeSetComposition": [{ text: string; selectionStart: number; selectionEnd: number }, unknown];
  "Input.insertText": [{ text: string }, unknown];
  "Network.clearBrowserCache": [undefined, unknown];
  "Network.enable": [undefined, unknown];
  "Network.emulateNetworkConditions": [
    { offline: boolean; latency: number; downloadThroughput: number; uploadThroughput: number },
    unknown,
  ];
  "Network.setBlockedURLs": [{ urls: string[] }, unknown];
  "Network.setUserAgentOverride": [{ userAgent: string }, unknown];
  "Page.addScriptToEvaluateOnNewDocument": [{ source: string; worldName?: string; runImmediately?: boolean }, unknown];
  "Page.bringToFront": [undefined, unknown];
  "Page.close": [undefined, unknown];
  "Page.crash": [undefined, unknown];
  "Page.enable": [undefined, unknown];
  "Page.getLayoutMetrics": [undefined, { cssVisualViewport: { zoom?: number } }];
  "Page.getNavigationHistory": [
    undefined,
    { currentIndex: number; entries: { id: number; url: string; title: string }[] },
  ];
  "Page.handleJavaScriptDialog": [{ accept: boolean; promptText?: string }, unknown];
  "Page.navigate": [{ url: string }, { frameId: string; loaderId?: string; errorText?: string; isDownload?: boolean }];
  "Page.navigateToHistoryEntry": [{ entryId: number }, unknown];
  "Page.reload": [undefined, unknown];
  "Page.screencastFrameAck": [{ sessionId: number }, unknown];
  "Page.setInterceptFileChooserDialog": [{ enabled: boolean }, unknown];
  "Page.setLifecycleEventsEnabled": [{ enabled: boolean }, unknown];
  "Page.startScreencast": [{ format: "jpeg"; quality: number }, unknown];
  "Page.stopLoading": [undefined, unknown];
  "Page.stopScreencast": [undefined, unknown];
  "Runtime.addBinding": [{ name: string; executionContextName?: string }, unknown];
  "Runtime.callFunctionOn": [
    {
      functionDeclaration: string;
      arguments?: { value: unknown }[];
      executionContextId: number;
      awaitPromise?: boolean;
      returnByValue?: boolean;
      userGesture?: boolean;
    },
    Evaluated,
  ];
  "Runtime.enable": [undefined, unknown];
  "Runtime.evaluate": [
    {
      expression: string;
      contextId?: number;
      awaitPromise?: boolean;
      returnByValue?: boolean;
      userGesture?: boolean;
    },
    Evaluated,
  ];
  "Runtime.runIfWaitingForDebugger": [undefined, unknown];
  "SystemInfo.getProcessInfo": [undefined, { processInfo: { type: string; id: number }[] }];
  "Target.closeTarget": [{ targetId: string }, unknown];
  "Target.createBrowserContext": [undefined, { browserContextId: string }];
  "Target.createTarget": [
    { url: string; newWindow?: boolean; width?: number; height?: number; browserContextId?: string },
    { targetId: string },
  ];
  "Target.setDiscoverTargets": [{ discover: boolean; filter?: { type?: string; exclude?: boolean }[] }, unknown];
  "Target.setAutoAttach": [
    {
      autoAttach: boolean;
      waitForDebuggerOnStart: boolean;
      flatten: boolean;
      filter?: { type?: string; exclude?: boolean }[];
    },
    unknown,
  ];
}

/** What each event tells. */
export interface Events {
  "Browser.downloadWillBegin": { frameId: string; guid: string; url: string; suggestedFilename: string };
  "Browser.downloadProgress": { guid: string; state: "inProgress" | "completed" | "canceled" };
  "Fetch.requestPaused": {
    requestId: string;
    request: { url: string };
    frameId: string;
    resourceType: string;
    /** Set when the response has arrived: the request is held a second time then */
    responseStatusCode?: number;
    responseErrorReason?: string;
    /** The request that was redirected to this one */
    redirectedRequestId?: string;
  };
  "Inspector.targetCrashed": unknown;
  "Page.domContentEventFired": unknown;
  "Page.fileChooserOpened": { mode: "selectSingle" | "selectMultiple"; backendNodeId?: number };
  "Page.frameAttached": { frameId: string };
  "Page.frameDetached": { frameId: string; reason: "remove" | "swap" };
  "Page.frameNavigated": { frame: Frame };
  "Page.frameStartedLoading": { frameId: string };
  "Page.frameStoppedLoading": { frameId: string };
  "Page.javascriptDialogOpening": { type: string; message: string; hasBrowserHandler: boolean; defaultPrompt?: string };
  "Page.javascriptDialogClosed": unknown;
  "Page.lifecycleEvent": { frameId: string; loaderId: string; name: string };
  "Page.navigatedWithinDocument": { frameId: string; url: string };
  "Page.screencastFrame": {
    data: string;
    /** Older browsers tell no `monotonicTimestamp` */
    metadata: { deviceWidth: number; deviceHeight: number; monotonicTimestamp?: number };
    sessionId: number;
  };
  "Runtime.bindingCalled": { name: string; payload: string; executionContextId: number };
  "Runtime.executionContextCreated": {
    context: { id: number; name: string; auxData?: { frameId?: string; isDefault?: boolean } };
  };
  "Runtime.executionContextDestroyed": { executionContextId: number };
  "Runtime.executionContextsCleared": unknown;
  "Target.attachedToTarget": { sessionId: string; targetInfo: TargetInfo; waitingForDebugger: boolean };
  "Target.targetInfoChanged": { targetInfo: TargetInfo };
  "Target.detachedFromTarget": { sessionId: string };
}

export interface Bounds {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
  windowState?: "normal" | "minimized" | "maximized" | "fullscreen";
}
export interface TargetInfo {
  targetId: string;
  type: string;
  title: string;
  url: string;
  browserContextId?: string;
  /** The page whose frame has opened it */
  openerId?: string;
}
interface Frame {
  id: string;
  loaderId: string;
  url: string;
  urlFragment?: string;
  /** The address that couldn't be shown; the frame holds Chromium's error page then */
  unreachableUrl?: string;
}
export interface Evaluated {
  result: { value?: unknown; objectId?: string };
  exceptionDetails?: { text: string; exception?: { description?: string; value?: unknown } };
}
export interface KeyEvent {
  type: "keyDown" | "rawKeyDown" | "keyUp" | "char";
  key?: string;
  code?: string;
  text?: string;
  nativeVirtualKeyCode?: number;
  windowsVirtualKeyCode?: number;
  modifiers?: number;
  commands?: string[];
}
export interface MouseEvent {
  type: "mousePressed" | "mouseReleased" | "mouseMoved" | "mouseWheel";
  x: number;
  y: number;
  button?: string;
  buttons?: number;
  clickCount?: number;
  modifiers?: number;
  deltaX?: number;
  deltaY?: number;
}
