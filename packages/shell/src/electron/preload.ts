import { contextBridge, ipcRenderer, webUtils } from "electron";
import type { BridgeHost } from "../bridge-host";

const DATA = "--bridge-data=";

/** The host as a bridge script sees it in Electron. Imported by the entry that the build writes. @public */
export const host: BridgeHost = {
  data: JSON.parse(process.argv.find((argument) => argument.startsWith(DATA))?.slice(DATA.length) ?? "null"),
  async invoke(channel, ...values) {
    const outcome = await ipcRenderer.invoke(channel, ...values);
    if ("error" in outcome) throw Object.assign(new Error(outcome.error.message), { name: outcome.error.name });
    return outcome.value;
  },
  send: (channel, ...values) => ipcRenderer.send(channel, ...values),
  on(channel, listener) {
    const own = (_event: unknown, ...values: unknown[]) => listener(...values);
    ipcRenderer.on(channel, own);
    return () => ipcRenderer.off(channel, own);
  },
  expose: (name, members) => contextBridge.exposeInMainWorld(name, members),
  pathOf: async (file) => webUtils.getPathForFile(file),
};
