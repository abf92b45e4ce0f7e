/*
 * Shows which upgrades an app still needs and runs them through one shared mutation. After a
 * success the list is fetched again, and a finished upgrade disappears because it is no longer
 * reported as needed, not because it is removed here. A running app is restarted as well, except
 * after the Capacitor upgrade, which refreshes the query that tells whether the app uses
 * Capacitor.
 */
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { Status } from "#ui/kit/status.tsx";
import { useAppPreviewUrl } from "#ui/shared/app-run/state-hooks.ts";
import { catchAppRunFailure, useRunApp } from "#ui/shared/app-run/use-run-app.ts";
import { WebLink } from "#ui/shared/web-link.tsx";
import { appUpgradesQuery } from "#ui/base/data/app-upgrades.ts";
import { helpServices } from "#ui/base/help-services.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { IntegrationCard } from "../integration-card.tsx";

/** Lists the upgrades that the app still needs, and runs one on request. */
export function AppUpgradesPanel({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const upgrades = useQuery(appUpgradesQuery(appId));
  // A preview URL is taken as the sign that the app runs. An app without one isn't started by an
  // upgrade.
  const isRunning = useAppPreviewUrl(appId) !== null;
  const { restartApp } = useRunApp();
  const run = useMutation({
    mutationFn: (upgradeId: string) => ipcClient.upgrade.executeAppUpgrade({ appId, upgradeId }),
    onSuccess: (_result, upgradeId) => {
      if (upgradeId === "capacitor")
        void queryClient.invalidateQueries({
          queryKey: queryKeys.appUpgrades.isCapacitor({ appId }),
        });
      // The development server runs with the configuration and packages from before.
      else if (isRunning) catchAppRunFailure("restart", restartApp({ appId }));
      // The app's version list is marked stale too, whichever upgrade ran, and nothing here waits
      // for it.
      void queryClient.invalidateQueries({ queryKey: queryKeys.versions.list({ appId }) });
      // Returning the promise keeps the mutation pending until the new list is in. The button
      // therefore stays busy up to that moment, and the upgrade can't be clicked again in between.
      return upgrades.refetch();
    },
  });
  // Undefined until the list has loaded, so neither the rows nor the message that all is up to
  // date can appear too early.
  const needed = upgrades.data?.filter(({ isNeeded }) => isNeeded);

  return (
    <IntegrationCard title={t("integrations.upgrades.appUpgrades")}>
      {upgrades.isLoading && <Spinner />}
      {upgrades.error && (
        <Banner variant="danger" title={t("integrations.upgrades.errorLoadingUpgrades")}>
          {upgrades.error.message}
        </Banner>
      )}
      {needed?.length === 0 && (
        <Status variant="ok">{t("integrations.upgrades.appUpDateAll")}</Status>
      )}
      {needed?.map(({ id, title, description, manualUpgradeUrl }) => {
        // `variables` holds the id of the latest run, which ties the busy state and the error to
        // one row. If upgrade `a` fails and `b` is then started, the error under `a` goes away.
        const isLatestRun = run.variables === id;
        // `||` and not `??`, so that an empty address also falls back to the documentation. If
        // that is empty as well, the link is left out.
        const instructionsUrl = manualUpgradeUrl || helpServices.documentation;
        return (
          <div
            key={id}
            role="group"
            aria-label={title}
            className="flex flex-col gap-2 border-t pt-3"
          >
            <div className="flex items-center gap-4">
              <div className="min-w-0 flex-1">
                <h3 className="font-medium">{title}</h3>
                <p className="text-small text-2">{description}</p>
              </div>
              <Button busy={isLatestRun && run.isPending} onClick={() => run.mutate(id)}>
                {t("integrations.upgrades.upgrade")}
              </Button>
            </div>
            {isLatestRun && run.error && (
              <Banner variant="danger" title={t("integrations.upgrades.upgradeFailed")}>
                <p className="max-h-[30vh] overflow-auto whitespace-pre-wrap">
                  {run.error.message}
                </p>
                {instructionsUrl && (
                  <WebLink url={instructionsUrl}>
                    {t("integrations.upgrades.manualUpgradeInstructions")}
                  </WebLink>
                )}
              </Banner>
            )}
          </div>
        );
      })}
    </IntegrationCard>
  );
}
