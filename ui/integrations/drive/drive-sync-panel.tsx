/*
 * Shows one of three cards for an app's Drive sync, from the state and mutations that useDriveSync
 * supplies. While loading it is a busy note; without an account email it offers to connect, or
 * names the missing setting instead; with an email it shows the switch and, once enabled, a manual
 * sync. The component keeps no state of its own, so the view follows from the hook's data.
 */
import { RefreshCw } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { Switch } from "#ui/kit/switch.tsx";
import { IntegrationCard } from "../integration-card.tsx";
import { useDriveSync } from "#ui/base/data/use-drive-sync.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

export function GoogleDriveSyncPanel({ appId }: { appId: number }) {
  const { t, format } = useTranslator("home");
  const { isLoading, account, project, connect, setEnabled, syncNow } = useDriveSync(appId);

  if (isLoading) {
    return (
      <IntegrationCard title="Google Drive">
        <Status variant="busy">{t("integrations.drive.loadingDriveStatus")}</Status>
      </IntegrationCard>
    );
  }
  // Covers a missing account as well as one with a null or empty email, so below this block
  // account.email is a non-empty string.
  if (!account?.email) {
    return (
      <IntegrationCard
        title="Google Drive"
        description={t("integrations.drive.connectGoogleDriveSync")}
      >
        {account?.missingSetting ? (
          <p className="text-small text-2">
            {richText(
              t("integrations.drive.settingIsMissing", { setting: account.missingSetting }),
              { code: <code /> },
            )}
          </p>
        ) : (
          <Button className="self-start" busy={connect.isPending} onClick={() => connect.mutate()}>
            {t("integrations.drive.connectGoogleDrive")}
          </Button>
        )}
      </IntegrationCard>
    );
  }

  // Without project data the sync counts as off, which hides the manual sync and the date.
  const enabled = project?.enabled ?? false;
  const lastSync = project?.lastSyncedAt
    ? t("integrations.drive.lastSynced", { date: format.date(project.lastSyncedAt) })
    : t("integrations.drive.notYetSynced");
  const connectedAs = t("integrations.drive.connectedAs", { email: account.email });
  // While a change is pending, the switch shows the requested value from variables, not the stored
  // one. Switching on gives checked true and the syncing note; switching off gives checked false
  // and no note. Once settled it falls back to enabled, so after a failed change it shows what
  // project reports.
  return (
    <IntegrationCard
      title="Google Drive"
      description={enabled ? `${connectedAs} · ${lastSync}` : connectedAs}
    >
      <div className="flex min-h-control items-center justify-between gap-3">
        <Switch
          label={t("integrations.drive.syncWithGoogleDrive")}
          checked={setEnabled.isPending ? setEnabled.variables : enabled}
          disabled={setEnabled.isPending}
          onCheckedChange={(checked) => setEnabled.mutate(checked)}
        />
        {setEnabled.isPending && setEnabled.variables && (
          <Status variant="busy">{t("integrations.drive.syncing")}</Status>
        )}
        {enabled && (
          <Button size="sm" busy={syncNow.isPending} onClick={() => syncNow.mutate()}>
            {!syncNow.isPending && <RefreshCw />}
            {t("integrations.drive.syncNow")}
          </Button>
        )}
      </div>
    </IntegrationCard>
  );
}
