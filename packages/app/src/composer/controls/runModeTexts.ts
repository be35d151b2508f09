import { Hand, type LucideIcon, Map as MapIcon, ShieldHalf, ShieldOff } from "lucide-react";
import type { MessageKey } from "../../i18n/catalogue";
import type { RunMode } from "../rules/permissionLevels";

interface RunModeTexts {
  readonly icon: LucideIcon;
  readonly name: MessageKey;
  readonly short: MessageKey;
  readonly hint: MessageKey;
}

export const RUN_MODE_TEXTS: Readonly<Record<RunMode, RunModeTexts>> = {
  plan: {
    icon: MapIcon,
    name: "composer.intent.plan",
    short: "composer.intent.planShort",
    hint: "composer.intent.planHint",
  },
  manual: {
    icon: Hand,
    name: "composer.permission.manual",
    short: "composer.permission.manualShort",
    hint: "composer.permission.manualHint",
  },
  auto: {
    icon: ShieldHalf,
    name: "composer.permission.auto",
    short: "composer.permission.autoShort",
    hint: "composer.permission.autoHint",
  },
  trust: {
    icon: ShieldOff,
    name: "composer.permission.trust",
    short: "composer.permission.trustShort",
    hint: "composer.permission.trustHint",
  },
};
