import { RefreshCw } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { Switch } from "#ui/kit/switch.tsx";
import { IntegrationCard } from "../integration-card.tsx";
import { useDriveSync } from "#ui/base/data/use-drive-sync.ts";

export function GoogleDriveSyncPanel({ appId }: { appId: number }) {
  const { isLoading, account, project, connect, setEnabled, syncNow } = useDriveSync(appId);

  if (isLoading) {
    return (
      <IntegrationCard title="Google Drive">
        <Status variant="busy">Loading Drive status…</Status>
      </IntegrationCard>
    );
  }
  if (!account?.email) {
    return (
      <IntegrationCard
        title="Google Drive"
        description="Connect Google Drive to sync this project's files"
      >
        {account?.missingSetting ? (
          <p className="text-small text-2">
            Google sign-in needs the setting <code>{account.missingSetting}</code>, which is not
            set.
          </p>
        ) : (
          <Button className="self-start" busy={connect.isPending} onClick={() => connect.mutate()}>
            Connect Google Drive
          </Button>
        )}
      </IntegrationCard>
    );
  }

  const enabled = project?.enabled ?? false;
  const lastSync = project?.lastSyncedAt
    ? `Last synced ${project.lastSyncedAt.toLocaleString()}`
    : "Not yet synced";
  return (
    <IntegrationCard
      title="Google Drive"
      description={`Connected as ${account.email}${enabled ? ` · ${lastSync}` : ""}`}
    >
      <div className="flex min-h-control items-center justify-between gap-3">
        <Switch
          label="Sync with Google Drive"
          checked={setEnabled.isPending ? setEnabled.variables : enabled}
          disabled={setEnabled.isPending}
          onCheckedChange={(checked) => setEnabled.mutate(checked)}
        />
        {setEnabled.isPending && setEnabled.variables && <Status variant="busy">Syncing…</Status>}
        {enabled && (
          <Button size="sm" busy={syncNow.isPending} onClick={() => syncNow.mutate()}>
            {!syncNow.isPending && <RefreshCw />}
            Sync now
          </Button>
        )}
      </div>
    </IntegrationCard>
  );
}
