/*
 * Takes the user from a computed plan to a confirmed run: the preview yields a plan, one dialog
 * shows it, a second asks for consent, and only then is the plan applied by its migrationId. The
 * preview belongs to this component and is lost with it, while the run is read from useMigration,
 * whose state lives in the query client and so survives leaving the page. Outcomes of the latest
 * run stand under the button until they expire or a new review clears them.
 */
import { useMutation } from "@tanstack/react-query";
import { DatabaseZap } from "lucide-react";
import { useState } from "react";
import type { AppDetails } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { MigrationFailure } from "./failure.tsx";
import { MigrationNotes } from "./notes.tsx";
import { MigrationPreviewDialog } from "./preview-dialog.tsx";
import { useBranchRoles } from "./use-branch-roles.ts";
import { useMigration } from "./use-migration.ts";

/** Copies the development schema to production: plan, review, confirm, apply exactly that plan. */
export function MigrateToProductionPanel({ app }: { app: AppDetails }) {
  const { t } = useTranslator("home");
  const { isProductionActive, projectName, sourceBranchName, targetBranchName } =
    useBranchRoles(app);
  // The texts that name branches need all three values, so one missing value makes this falsy and
  // the general text is used. With a project and a production branch but no active branch listed,
  // sourceBranchName is undefined and so is names.
  const names = projectName &&
    sourceBranchName &&
    targetBranchName && { projectName, sourceBranchName, targetBranchName };
  // One value drives both dialogs, so they can't be open together, and null closes whichever is
  // open.
  const [dialog, setDialog] = useState<"review" | "confirm" | null>(null);
  const preview = useMutation({ mutationFn: () => ipcClient.migration.preview({ appId: app.id }) });
  const migration = useMigration(app.id);
  const { remainder } = migration;
  // A finished run leaves the cache a few seconds after its success, and result is then undefined
  // again, so the success banner goes while the remainder stays.
  const { data: result, error, status } = migration.latest ?? {};

  const startReview = () => {
    // Clears the last run's outcome first, or its banners and notes would stand beside a plan they
    // don't belong to.
    migration.forget();
    // A new run starts without the former data and error, so the dialog opens in its loading state
    // rather than with the old plan.
    preview.mutate();
    setDialog("review");
  };
  const apply = () => {
    setDialog(null);
    // Passing the id of the previewed plan ties the run to what was reviewed. Without a preview
    // there is nothing to apply.
    if (preview.data) migration.mutate(preview.data.migrationId);
  };
  const hasDataLoss = preview.data?.hasDataLoss;
  // Holds a text or false. A running migration takes precedence over a running preview, and the
  // button uses the value both as its busy flag and as its label.
  const busyText =
    (status === "pending" && t("integrations.migration.migrating")) ||
    (preview.isPending && t("integrations.migration.computingMigrationPlan"));

  return (
    <div className="flex flex-col gap-3">
      <p className="text-2">
        {names
          ? t("integrations.migration.descriptionWithBranches", names)
          : t("integrations.migration.description")}
      </p>
      <p className="text-2">{t("integrations.migration.rowsNotCopied")}</p>
      <Banner variant="warn">{t("integrations.migration.backupWarning")}</Banner>
      <Button
        variant="ink"
        className="self-start"
        busy={Boolean(busyText)}
        disabled={isProductionActive}
        onClick={startReview}
      >
        {!busyText && <DatabaseZap />}
        {busyText || t("integrations.migration.migrateToProduction")}
      </Button>
      {isProductionActive && (
        <p className="text-small text-2">{t("integrations.migration.switchBranchHint")}</p>
      )}
      {remainder?.isBehind && (
        <Banner variant="warn">{t("integrations.migration.isBehind")}</Banner>
      )}
      {result && !result.isBehind && (
        <Banner variant={result.noChanges ? "info" : "ok"}>
          {t(`integrations.migration.${result.noChanges ? "alreadyInSync" : "success"}`)}
        </Banner>
      )}
      {remainder?.notes && <MigrationNotes notes={remainder.notes} />}
      {error && (
        <MigrationFailure
          message={error.message || t("integrations.migration.errorMessage")}
          details={error.stack}
        />
      )}

      <MigrationPreviewDialog
        open={dialog === "review"}
        onOpenChange={(open) => !open && setDialog(null)}
        preview={preview.data}
        error={preview.error}
        targetBranchName={targetBranchName}
        onApprove={() => setDialog("confirm")}
        onRetry={() => preview.mutate()}
      />
      <Dialog
        alert
        size="lg"
        open={dialog === "confirm"}
        onOpenChange={(open) => !open && setDialog(null)}
        title={t("integrations.migration.migrateToProduction")}
        description={
          names
            ? t("integrations.migration.confirmDescriptionWithBranches", names)
            : t("integrations.migration.confirmDescription")
        }
        footer={
          <>
            <Button onClick={() => setDialog(null)}>{t("integrations.migration.cancel")}</Button>
            <Button onClick={() => setDialog("review")}>
              {t("integrations.migration.backToReview")}
            </Button>
            <Button variant={hasDataLoss ? "danger" : "ink"} onClick={apply}>
              {t(
                `integrations.migration.${hasDataLoss ? "migrateToProductionDestructive" : "migrateToProduction"}`,
              )}
            </Button>
          </>
        }
      >
        {hasDataLoss && (
          <p className="font-medium text-danger">
            {t("integrations.migration.confirmDestructiveWarning")}
          </p>
        )}
      </Dialog>
    </div>
  );
}
