/*
 * Presents a migration plan for approval, or the loading or error state that stands in its place.
 * The parent owns the plan and the open state; the one thing kept here is which plan's uncertain
 * value changes the user has confirmed. That confirmation unlocks the continue button, which hands
 * control back through onApprove. Retrying asks the parent for a new plan.
 */
import { useState } from "react";
import type { MigrationPreview } from "#bridge/contracts/migration.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { Status } from "#ui/kit/status.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { MigrationNotes } from "./notes.tsx";
import { ChangedValues, conversionsOf } from "./row-effects.tsx";
import { StatementReview } from "./statement-review.tsx";

interface MigrationPreviewDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** With neither a preview nor an error, the plan is being computed. */
  preview: MigrationPreview | undefined;
  error: Error | null;
  targetBranchName: string | undefined;
  /**
   * Approval applies nothing by itself: the migration panel answers it by opening its confirm
   * dialog.
   */
  onApprove: () => void;
  onRetry: () => void;
}

export function MigrationPreviewDialog({
  open,
  onOpenChange,
  preview,
  error,
  targetBranchName,
  onApprove,
  onRetry,
}: MigrationPreviewDialogProps) {
  const { t } = useTranslator("home");
  // The id of the confirmed plan is kept instead of a boolean, so that consent can't pass to
  // another plan. If plan A was confirmed and a new preview brings plan B, isConfirmed turns false
  // without any reset.
  const [confirmedId, setConfirmedId] = useState<string>();
  const isConfirmed = preview !== undefined && preview.migrationId === confirmedId;
  // One conversion with an unknown outcome is enough to lock the continue button. With isKnown
  // values of true and false this is true; with no conversions, or known ones only, the user may
  // go on at once.
  const needsConfirmation =
    preview !== undefined && conversionsOf(preview).some(({ isKnown }) => !isKnown);
  const isLoading = !preview && !error;
  // A plan without statements leaves nothing to approve, so the continue button is left out. The
  // other button then reads "close" rather than "cancel", as it also does after an error, when
  // there is no plan.
  const hasStatements = preview !== undefined && preview.statements.length > 0;
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      size="lg"
      title={t("integrations.migration.preview.title")}
      description={
        targetBranchName
          ? t("integrations.migration.preview.subtitle", { targetBranchName })
          : t("integrations.migration.preview.subtitleNoTarget")
      }
      footer={
        <>
          <Button onClick={() => onOpenChange(false)}>
            {t(`integrations.migration.preview.${isLoading || hasStatements ? "cancel" : "close"}`)}
          </Button>
          {error && (
            <Button variant="ink" onClick={onRetry}>
              {t("integrations.migration.preview.retry")}
            </Button>
          )}
          {hasStatements && (
            <Button
              variant={preview.hasDataLoss ? "danger-line" : "ink"}
              disabled={needsConfirmation && !isConfirmed}
              onClick={onApprove}
            >
              {t(
                `integrations.migration.preview.${preview.hasDataLoss ? "continueWithDataLoss" : "continue"}`,
              )}
            </Button>
          )}
        </>
      }
    >
      {isLoading && <Status variant="busy">{t("integrations.migration.preview.loading")}</Status>}
      {error && (
        <Banner variant="danger" title={t("integrations.migration.preview.loadingError")}>
          <p className="whitespace-pre-wrap select-text">{error.message}</p>
        </Banner>
      )}
      {preview && (
        <div className="flex flex-col gap-3">
          <MigrationNotes notes={preview.notes} />
          <ChangedValues
            preview={preview}
            isConfirmed={isConfirmed}
            onConfirmedChange={(checked) =>
              setConfirmedId(checked ? preview.migrationId : undefined)
            }
          />
          {hasStatements ? (
            <StatementReview preview={preview} />
          ) : (
            <Banner>{t("integrations.migration.preview.noChanges")}</Banner>
          )}
        </div>
      )}
    </Dialog>
  );
}
