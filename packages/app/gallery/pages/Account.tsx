import { useState } from "react";
import { AccountMenu } from "../../src/account/menu/AccountMenu";
import { SettingsPanel } from "../../src/account/settings/SettingsPanel";
import type { UpdateState } from "../../src/account/updates/store";
import { UpdateDialog } from "../../src/account/updates/UpdateDialog";
import { ModelQuotaPanel } from "../../src/account/usage/ModelQuotaWidget";
import { buildModelQuotaView, quotaDayOf, unavailableQuota } from "../../src/account/usage/quota";
import { storeAuthStatus } from "../../src/runtime/account/authStatus";
import { Button } from "../../src/ui/Button";
import { TestWindow } from "../../test/TestWindow";
import { pageRuntime } from "../pageRuntime";
import { useSay } from "../useSay";

const DIRECTORY = "/home/ada/tidewatch";

export const title = "Account, settings, updates";

const QUOTA = {
  status: "ready",
  enabled: true,
  quota: {
    display_unit: "points",
    points_per_cny: 10,
    quota: { date: quotaDayOf(Date.now()), unit: "points", daily_limit_usd: 1000, used_usd: 265 },
    group_caps: [{ group_key: "strong", enabled: true, max_percent: 40 }],
    usage_by_group: [{ group_key: "strong", used_usd: 34 }],
  },
};

const day = (index: number) => new Date(Date.now() - index * 86_400_000).toISOString().slice(0, 10);
const days = Array.from({ length: 300 }, (_, index) => ({
  date: day(index),
  tokens: index % 7 > 4 ? 0 : ((index * 7919) % 97) * 1200,
  requests: index % 13,
}));

const usage = (range: URLSearchParams) => ({
  status: "ready",
  from: range.get("from"),
  to: range.get("to"),
  summary: { totalCost: 12, totalTokens: 18_400_000, totalRequests: 4210, cumulativeTokens: 1 },
  trend: [],
  heatmap: days,
  models: [
    { model: "lyra-2", tokens: 12_100_000, requests: 3000 },
    { model: "lyra-2-mini", tokens: 4_100_000, requests: 900 },
    { model: "tovra", tokens: 2_200_000, requests: 310 },
  ],
});

const runtime = pageRuntime({
  answers: {
    "/auth/maas/quota/sync": QUOTA,
    "/auth/usage": ({ searchParams }: URL) => usage(searchParams),
    "/auth/status": {
      status: "ready",
      user: { id: "u1", name: "Lin Wei", department: "Hydrology", employeeId: "20417" },
    },
    "/global/health": { healthy: true, version: "3.3.22" },
  },
});
storeAuthStatus(DIRECTORY, {
  status: "ready",
  user: { id: "u1", name: "Lin Wei", department: "Hydrology", employeeId: "20417" },
});

const UPDATES: readonly UpdateState[] = [
  { status: "unsupported", reason: "platform" },
  {
    status: "available",
    version: "1.4.0",
    releaseNotes: "## Faster lists\n\n- The sidebar opens at once\n- **Fixed**: a lost draft",
  },
  {
    status: "downloading",
    version: "1.4.0",
    percent: 47.6,
    transferredBytes: 52e6,
    totalBytes: 104e6,
    bytesPerSecond: 1.5e6,
  },
  { status: "error", message: "No", code: "UPDATER_CHECK_TIMEOUT" },
];

const nothing = () => {};

export default function Account() {
  const say = useSay();
  const [isOpen, setOpen] = useState(false);
  const [update, setUpdate] = useState<UpdateState>();
  const view = buildModelQuotaView(QUOTA);
  const menu = <AccountMenu onOpenSettings={() => setOpen(true)} onOpenLogin={nothing} openUpdates={nothing} />;
  return (
    <TestWindow runtime={runtime} directory={DIRECTORY}>
      <div style={{ display: "flex", gap: 32, padding: 24, alignItems: "end", minHeight: 560 }}>
        <div>{menu}</div>
        <aside className="home-nav" data-home-expanded="true" style={{ width: 208, padding: 8 }}>
          {menu}
        </aside>
        <div style={{ width: 560, display: "grid", gap: 24 }}>
          <ModelQuotaPanel view={view} onRefresh={nothing} />
          <ModelQuotaPanel view={unavailableQuota("missing")} />
          <div style={{ width: 224 }}>
            <ModelQuotaPanel view={view} variant="sidebar" />
          </div>
        </div>
      </div>
      <p style={{ display: "flex", gap: 8, padding: 24 }}>
        <Button data-testid="open-settings" onClick={() => setOpen(true)}>
          {say("Settings", "设置")}
        </Button>
        {UPDATES.map((each) => (
          <Button key={each.status} data-testid={`update-${each.status}`} onClick={() => setUpdate(each)}>
            {say("Update", "更新")}: {each.status}
          </Button>
        ))}
      </p>
      {isOpen && <SettingsPanel onClose={() => setOpen(false)} onOpenLogin={nothing} />}
      {update && (
        <UpdateDialog
          snapshot={{ update, revealRevision: 0 }}
          version={{ ostrel: "1.3.2", engine: "3.3.22", engineOwned: true, platform: "linux", arch: "x64" }}
          details={"version" in update && update.version ? { ...update, version: update.version } : undefined}
          restartGate={undefined}
          activityPending={false}
          canCancel
          onClose={() => setUpdate(undefined)}
          onCheck={nothing}
          onDownload={nothing}
          onCancel={nothing}
          onRequestInstall={nothing}
          onConfirmInstall={nothing}
          onKeepWorking={nothing}
        />
      )}
    </TestWindow>
  );
}
