/*
 * Settings rows for connected accounts, each with a way to disconnect; a row renders nothing while
 * its account is not connected. GitHub, Vercel and the whole Supabase connection are removed by
 * writing settings: the row hands the changes to `DisconnectButton`, which sends them through
 * `useConfirmedWrite`. Google Drive is disconnected by a call to the host instead, and Neon and
 * single Supabase organizations have actions of their own.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { Trash2 } from "lucide-react";
import type { UserSettings } from "#bridge/shared/settings-record.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { driveAccountQuery } from "#ui/base/data/use-drive-sync.ts";
import { NeonDisconnectButton } from "#ui/integrations/neon/disconnect-button.tsx";
import { organizationLabel, useSupabaseOrganizations } from "#ui/base/data/use-supabase.ts";
import { Button } from "#ui/kit/button.tsx";
import { SettingRow } from "#ui/kit/setting-row.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { SwitchRow } from "./controls.tsx";

/** Writes settings and confirms it with a toast. A failure has the toast of `useSettings`. */
function useConfirmedWrite(confirmation: string) {
  const { updateSettings } = useSettings();
  return useMutation({
    mutationFn: (changes: Partial<UserSettings>) => updateSettings(changes),
    // Belongs to the options of `useMutation`, not to a `mutate` call, so it still runs if the
    // write makes the row disappear and unmounts the button first.
    onSuccess: () => showSuccess(confirmation),
  });
}

interface DisconnectButtonProps {
  label: string;
  confirmation: string;
  /** Removes the account from the settings. */
  changes: Partial<UserSettings>;
}

function DisconnectButton({ label, confirmation, changes }: DisconnectButtonProps) {
  const { t } = useTranslator("common");
  const { mutate, isPending } = useConfirmedWrite(confirmation);
  return (
    <Button variant="danger-line" busy={isPending} onClick={() => mutate(changes)}>
      {isPending ? t("disconnecting") : label}
    </Button>
  );
}

interface AccountRowProps {
  service: "github" | "vercel";
  changes: Partial<UserSettings>;
}

/**
 * The service name is part of the translation keys: `github` gives `integrations.github.title`. A
 * further service therefore needs the texts `title`, `connected`, `disconnect` and `disconnected`
 * under its name.
 */
function AccountRow({ service, changes }: AccountRowProps) {
  const { t } = useTranslator("home");
  return (
    <SettingRow
      label={t(`integrations.${service}.title`)}
      description={t(`integrations.${service}.connected`)}
    >
      <DisconnectButton
        label={t(`integrations.${service}.disconnect`)}
        confirmation={t(`integrations.${service}.disconnected`)}
        changes={changes}
      />
    </SettingRow>
  );
}

/**
 * The token alone decides whether the row shows. `githubUser` is cleared in the same write, so
 * that no user data stays behind without a token.
 */
export function GitHubIntegrationSetting() {
  if (!useSettings().settings?.githubAccessToken) return null;
  return (
    <AccountRow
      service="github"
      changes={{ githubAccessToken: undefined, githubUser: undefined }}
    />
  );
}

export function VercelIntegrationSetting() {
  // The hook is called before the test, so returning null does not change the order of hooks.
  // Settings that have not loaded yet hide the row too.
  if (!useSettings().settings?.vercelAccessToken) return null;
  return <AccountRow service="vercel" changes={{ vercelAccessToken: undefined }} />;
}

/**
 * Several organizations can be connected at once. The top row removes them together by clearing
 * `supabase`, which also switches off the writing of migrations but leaves
 * `skipPruneEdgeFunctions` as it is. The indented rows remove one organization each, by its slug,
 * and show its problem in place of the owner's email if it has one.
 */
export function SupabaseIntegrationSetting() {
  const { t } = useTranslator("home");
  const { settings } = useSettings();
  const { isConnected, organizations, disconnect } = useSupabaseOrganizations();
  // Shared by the two switches, which therefore confirm with the same text.
  const { mutate: write } = useConfirmedWrite(t("integrations.supabase.settingUpdated"));
  // The settings are needed besides the connection, because the switches read their state from
  // them.
  if (!settings || !isConnected) return null;
  return (
    <>
      <SettingRow
        label={t("integrations.supabase.title")}
        description={t("integrations.supabase.organizationsConnected", {
          count: organizations.length,
        })}
      >
        <DisconnectButton
          label={t("integrations.supabase.disconnectAll")}
          confirmation={t("integrations.supabase.disconnectedAll")}
          changes={{ supabase: undefined, enableSupabaseWriteSqlMigration: false }}
        />
      </SettingRow>
      <div className="pl-4">
        {organizations.map((organization) => (
          <SettingRow
            key={organization.organizationSlug}
            label={organizationLabel(organization)}
            description={organization.problem ?? organization.ownerEmail}
          >
            <Button
              variant="ghost"
              size="sm"
              title={t("integrations.supabase.disconnectOrganization")}
              onClick={() => disconnect.mutate(organization.organizationSlug)}
            >
              <Trash2 />
              {t("settings:rows.disconnect")}
            </Button>
          </SettingRow>
        ))}
        <SwitchRow
          id="supabase-migrations"
          label={t("integrations.supabase.writeSqlMigrations")}
          description={t("integrations.supabase.writeSqlDescription")}
          checked={settings.enableSupabaseWriteSqlMigration === true}
          onChange={(enableSupabaseWriteSqlMigration) => write({ enableSupabaseWriteSqlMigration })}
        />
        <SwitchRow
          id="skip-prune-edge-functions"
          label={t("settings:rows.keepExtraSupabaseEdge")}
          description={t("settings:rows.whenOffMorvintStudio")}
          checked={settings.skipPruneEdgeFunctions === true}
          onChange={(skipPruneEdgeFunctions) => write({ skipPruneEdgeFunctions })}
        />
      </div>
    </>
  );
}

/** After Google has revoked the tokens, disconnecting is the way to a new sign-in. */
export function GoogleDriveIntegrationSetting() {
  const { t } = useTranslator("settings");
  const { data: account, refetch } = useQuery(driveAccountQuery);
  const { mutate, isPending } = useMutation({
    mutationFn: () => ipcClient.googleDrive.disconnect(),
    // Returning the refetch keeps the mutation pending until the account query has answered. The
    // button stays busy until then, and the row goes away once the answer says that the account is
    // not connected.
    onSuccess() {
      showSuccess(t("rows.disconnectedFromGoogleDrive"));
      return refetch();
    },
    meta: { showErrorToast: true },
  });
  // Covers the time before the first answer as well as a disconnected account.
  if (!account?.connected) return null;
  return (
    <SettingRow
      label="Google Drive"
      description={account.email && t("rows.connectedAs", { email: account.email })}
    >
      <Button variant="danger-line" busy={isPending} onClick={() => mutate()}>
        {t("rows.disconnectFromGoogleDrive")}
      </Button>
    </SettingRow>
  );
}

export function NeonIntegrationSetting() {
  const { t } = useTranslator("home");
  // Tests the token inside the `neon` record, so a record without one counts as not connected.
  // `NeonDisconnectButton` gets no props and brings its own action.
  if (!useSettings().settings?.neon?.accessToken) return null;
  return (
    <SettingRow label={t("integrations.neon.title")} description={t("integrations.neon.connected")}>
      <NeonDisconnectButton />
    </SettingRow>
  );
}
