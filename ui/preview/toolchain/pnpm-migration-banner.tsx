/*
 * Shows a strip with the package-manager warning of the previewed app, a button that acts on it
 * and another that dismisses it. The slot picks the banner by the kind of warning: one migrates
 * the app and then restarts it, the other installs pnpm and rebuilds the app. Each banner keeps
 * its work in mutations, whose state decides the text and the button. Both draw through the same
 * strip and word their errors with the same function.
 */
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import { TriangleAlert, X } from "lucide-react";
import { useEffect } from "react";
import { isVersionAtLeast } from "#bridge/shared/version.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button, type ButtonProps } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import {
  type PackageManagerWarning,
  usePackageManagerWarning,
  usePackageManagerWarningManager,
} from "#ui/shared/app-run/package-manager-warnings.ts";
import { useRebuildApp, useRunApp } from "#ui/shared/app-run/use-run-app.ts";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { buildSettings } from "#ui/base/build-settings.ts";
import { nodejsStatusQuery } from "#ui/base/data/nodejs-status.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { previewedAppIdAtom } from "#ui/base/state/selection.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

/**
 * Used both for the comparison and in the message, so the two name the same version.
 */
const pnpmMinimumNodeVersion = "22.13.0";
const successShownMs = 2000;

/** The selected app's package-manager warning, with the one action that resolves it. */
export function PackageManagerWarningSlot() {
  const warning = usePackageManagerWarning(useAtomValue(previewedAppIdAtom));
  if (!warning) return null;
  // Each kind other than the migration gets the install banner.
  const Banner = warning.kind === "pnpm-migration" ? PnpmMigrationBanner : PnpmInstallBanner;
  // With the message in the key, a new warning for the same app starts with unused mutations and
  // doesn't inherit the success or error of the last one.
  return <Banner key={`${warning.appId}:${warning.message}`} {...warning} />;
}

function PnpmMigrationBanner({ appId, message }: PackageManagerWarning) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const { stopApp, restartApp, loading } = useRunApp();
  const restart = useMutation({ mutationFn: () => restartApp({ appId }) });
  const migrate = useMutation({
    mutationFn: async () => {
      // Clears the error of an earlier restart, which would otherwise stay in the strip during
      // this attempt.
      restart.reset();
      // The steps are awaited in turn: if stopping fails, the upgrade isn't run, and if the
      // upgrade fails, the app isn't restarted.
      await stopApp(appId);
      await ipcClient.upgrade.executeAppUpgrade({ appId, upgradeId: "pnpm-version-migration" });
      const changed = [queryKeys.appUpgrades.byApp({ appId }), queryKeys.versions.list({ appId })];
      // Awaited, so the button stays busy until the lists of upgrades and versions on screen have
      // been fetched again.
      await Promise.all(changed.map((queryKey) => queryClient.invalidateQueries({ queryKey })));
    },
    // Not awaited: the migration counts as done while the restart goes on, and the strip can say
    // so.
    onSuccess: () => restart.mutate(),
  });
  const error = migrate.error ?? restart.error;
  // If the migration succeeds but the restart fails, this is false: the strip shows the restart
  // error and the button works again, running the migration from its first step.
  const isDone = migrate.isSuccess && !error;
  const text = isDone ? t("preview.toolchain.pnpmMigrationAppliedRestarting") : message;
  return (
    <WarningStrip
      appId={appId}
      text={error ? pnpmInstallErrorText(error) : text}
      action={{
        children: migrate.isPending
          ? t("preview.toolchain.migrating")
          : t("preview.toolchain.migrate"),
        busy: migrate.isPending,
        disabled: isDone || loading,
        onClick: () => migrate.mutate(),
      }}
    />
  );
}

function PnpmInstallBanner({ appId, message }: PackageManagerWarning) {
  const { t } = useTranslator("home");
  const warnings = usePackageManagerWarningManager();
  const rebuildApp = useRebuildApp();
  const { updateSettings } = useSettings();
  const { data: node } = useQuery(nodejsStatusQuery);
  const { mutate, isPending, isSuccess, error } = useMutation({
    mutationFn: async () => {
      // Must succeed before the rebuild starts. Success of the mutation means that both calls have
      // resolved.
      await ipcClient.system.installPnpm();
      await rebuildApp(appId);
    },
    // The settings show their own failure.
    onSettled: () =>
      void updateSettings({ hidePnpmMinimumReleaseAgeWarning: true }).catch(() => {}),
  });
  // Leaves the success text up for two seconds before the warning is cleared. The cleanup stops
  // the timer when the banner goes away, so it can't clear a later warning of the same app.
  useEffect(() => {
    if (!isSuccess) return undefined;
    const timer = setTimeout(() => warnings.clear(appId), successShownMs);
    return () => clearTimeout(timer);
  }, [isSuccess, warnings, appId]);

  if (error)
    return (
      <WarningStrip
        appId={appId}
        text={pnpmInstallErrorText(error)}
        action={{
          children: t("preview.toolchain.docs"),
          onClick: () => openExternalUrl(buildSettings.pnpmDocsUrl),
        }}
      />
    );
  // Applies only once the Node.js status has loaded; until then the install is offered. With
  // Node.js 20.11.0 the strip offers a download of Node.js in place of the pnpm install.
  if (node && !isSuccess && !isVersionAtLeast(node.nodeVersion ?? "", pnpmMinimumNodeVersion))
    return (
      <WarningStrip
        appId={appId}
        text={t("preview.toolchain.pnpmV11RequiresNode", { pnpmMinimumNodeVersion })}
        action={{
          children: t("preview.toolchain.downloadNodeJs"),
          onClick: () => openExternalUrl(node.nodeDownloadUrl),
        }}
      />
    );
  return (
    <WarningStrip
      appId={appId}
      text={isSuccess ? t("preview.toolchain.pnpmInstalledRebuildingPreview") : message}
      action={{
        children: t("preview.toolchain.install"),
        busy: isPending,
        disabled: isSuccess,
        onClick: () => mutate(),
      }}
    />
  );
}

/**
 * Falls back to a general phrase when the error has no message, and ends the text with one full
 * stop: "Disk full" becomes "Disk full.", while "Disk full." stays as it is.
 */
function pnpmInstallErrorText(error: Error): string {
  const text =
    error.message ||
    String(phrase("home:preview.toolchain.couldNotInstallPnpm", { error: String(error) }));
  return text.endsWith(".") ? text : `${text}.`;
}

/**
 * The text is cut to one line, so its title holds the whole of it for hovering.
 */
function WarningStrip({
  appId,
  text,
  action,
}: {
  appId: number;
  text: string;
  action: ButtonProps;
}) {
  const { t } = useTranslator("home");
  const warnings = usePackageManagerWarningManager();
  return (
    <div
      role="status"
      className="flex h-bar shrink-0 items-center gap-2 border-b border-warn-line bg-warn-wash pr-2 pl-3"
    >
      <TriangleAlert className="text-warn" />
      <span title={text} className="min-w-0 flex-1 truncate">
        {text}
      </span>
      <Button size="sm" {...action} />
      <IconButton
        size="sm"
        label={t("preview.toolchain.dismissPnpmWarning")}
        onClick={() => warnings.dismiss(appId)}
      >
        <X />
      </IconButton>
    </div>
  );
}
