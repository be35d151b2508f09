import { type Environment, readUpdateSettings } from "../util/environment";

export type DesktopUpdateMode = "full" | "off";

export function desktopUpdateMode(env: Environment): DesktopUpdateMode {
  const { mode = "" } = readUpdateSettings(env);
  const wanted = mode.trim() || "full";
  if (wanted !== "full" && wanted !== "off") throw new Error(`invalid OSTREL_UPDATE_MODE: ${mode}`);
  return wanted;
}

/** A packaged build knows a feed: its own file, or one from the settings. */
export function fullAppUpdateConfigured(facts: {
  readonly packaged: boolean;
  readonly bundledConfigExists: boolean;
  readonly env: Environment;
}): boolean {
  return facts.packaged && (facts.bundledConfigExists || readUpdateSettings(facts.env).feedURL !== "");
}

/** The simulation mode, in which a packaged macOS build "updates" itself without any network. */
export function updaterE2EGate(facts: {
  readonly packaged: boolean;
  readonly platform: string;
  readonly env: Environment;
}): boolean {
  const { disabled, test } = readUpdateSettings(facts.env);
  return facts.packaged && facts.platform === "darwin" && disabled && test;
}
