import type { ComposerCloud } from "../composer/composerProps";
import { lazyView } from "../ui/lazyView";
import { CLOUD_TASKS_ENABLED } from "./switch";

function createSlots() {
  const composer: ComposerCloud = {
    Control: lazyView(async () => (await import("./compose/CloudDispatchControl")).CloudDispatchControl),
    submit: async (intent) => (await import("./compose/submit")).submitCloudIntentDirect(intent),
  };
  return {
    composer,
    LocalSource: lazyView(async () => (await import("./task/CloudLocalSource")).CloudLocalSource),
    SessionTasks: lazyView(async () => (await import("./task/CloudSessionTasks")).CloudSessionTasks),
    TaskPage: lazyView(async () => (await import("./task/CloudTaskPage")).CloudTaskPage),
  };
}

/** What composer, conversation and shell show of the cloud, each loaded on first use. Nothing while it is switched off. */
export const cloudSlots = CLOUD_TASKS_ENABLED ? createSlots() : undefined;
