/*
 * Shows the latest security review of the selected app under a header, or a placeholder when there
 * is no app, no review or nothing found. The outer component reads the selected app and mounts an
 * inner one for it. The inner one loads the review, passes its refetch to the hook that runs
 * reviews, and passes the review itself to the hook that fixes findings. Header and body draw from
 * the same results, so both follow one run and one set of fixes.
 */
import { useAtomValue } from "jotai";
import { Shield, ShieldCheck } from "lucide-react";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { SecurityFindingsTable } from "./findings-table.tsx";
import { LastReviewed, RunSecurityReviewButton, SecurityReviewHeader } from "./review-header.tsx";
import { useSecurityFixes } from "./use-security-fixes.ts";
import { useLatestSecurityReview, useRunSecurityReview } from "./use-security-review.ts";

/** The latest security review of the selected app, and the fixes of its findings. */
export function SecurityPanel() {
  const { t } = useTranslator("home");
  const appId = useAtomValue(selectedAppIdAtom);
  // The key mounts a new AppSecurity for another app, so the selection and the marks of running
  // fixes held in its hooks don't carry over.
  return (
    <div className="isolate flex min-h-full flex-col">
      {appId === null ? (
        <EmptyState
          icon={<Shield />}
          title={t("preview.security_panel.noAppSelectedTitle")}
          className="my-auto"
        >
          {t("preview.security_panel.noAppSelectedDescription")}
        </EmptyState>
      ) : (
        <AppSecurity key={appId} appId={appId} />
      )}
    </div>
  );
}

function AppSecurity({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const query = useLatestSecurityReview(appId);
  // The cache keeps a review whose chat has since been deleted.
  const review = query.isError ? undefined : query.data;
  // Both hooks stand above the early return, because React needs the same hooks in the same order
  // on each render. The review may still be undefined here.
  const run = useRunSecurityReview(appId, query.refetch);
  const fixes = useSecurityFixes(appId, review);

  // Not `isLoading`: that comes back with every new attempt while there is no review.
  if (!query.isFetched)
    return <EmptyState icon={<Spinner />} title={t("common:loading")} className="my-auto" />;

  const renderBody = () => {
    // Running comes first, so a second review hides the findings of the one before.
    if (run.isRunning)
      return (
        <EmptyState
          icon={<Spinner />}
          title={t("preview.security_panel.reviewRunning")}
          className="my-auto"
        >
          {t("preview.security_panel.reviewRunningDescription")}
        </EmptyState>
      );
    // A failed load ends up here too, since isFetched is also true after an error.
    if (!review)
      return (
        <EmptyState
          icon={<Shield />}
          title={t("preview.security_panel.noReviewFoundTitle")}
          action={<RunSecurityReviewButton {...run} isMain />}
          className="my-auto"
        >
          {t("preview.security_panel.noReviewFoundDescription")}
        </EmptyState>
      );
    if (review.findings.length > 0)
      return <SecurityFindingsTable findings={review.findings} fixes={fixes} />;
    return (
      <EmptyState
        icon={<ShieldCheck className="text-ok" />}
        title={t("preview.security_panel.noIssuesFoundTitle")}
        className="my-auto"
      >
        {t("preview.security_panel.noIssuesFoundDescription")}
        <LastReviewed review={review} />
      </EmptyState>
    );
  };
  return (
    <>
      <SecurityReviewHeader appId={appId} review={review} fixes={fixes} {...run} />
      {renderBody()}
    </>
  );
}
