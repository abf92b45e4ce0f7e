/*
 * Draws the bar above a security review: its title, the rules editor, the buttons to run a review
 * and to fix findings, and a summary by level. The review and the state of fixes come in as props;
 * the only state here is whether the rules dialog is open. From them the header derives which
 * button is offered: a fix for the selection, or the last fix with its menu. The run button and
 * the age of the review are exported for use outside the header too.
 */
import { CircleHelp, Pencil, Shield, Wrench } from "lucide-react";
import { useState } from "react";
import type { SecurityReview } from "#bridge/contracts/security.ts";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { SecurityLevelBadge, securityLevels } from "#ui/shared/security-level.tsx";
import { useTime } from "#ui/base/hooks/use-now.ts";
import { helpServices } from "#ui/base/help-services.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { formatReviewAge } from "./findings.ts";
import { ShowFixButton } from "./fix-buttons.tsx";
import { SecurityRulesDialog } from "./rules-dialog.tsx";
import type { SecurityFixes } from "./use-security-fixes.ts";

interface RunProps {
  isRunning: boolean;
  onRun(): void;
}

/**
 * Names a group of findings by its size: 3 of 3 reads as all issues, 2 of 3 as a count. It returns
 * a phrase instead of text, so that the phrase can be placed inside other translated sentences.
 */
const issuesText = (count: number, total: number): Phrase =>
  count === total
    ? phrase("home:preview.securityReview.allIssues")
    : phrase("home:preview.securityReview.issueCount", { count });

interface SecurityReviewHeaderProps extends RunProps {
  appId: number;
  review: SecurityReview | undefined;
  fixes: SecurityFixes;
}

export function SecurityReviewHeader({ appId, review, fixes, ...run }: SecurityReviewHeaderProps) {
  const { t } = useTranslator("home");
  const [isEditingRules, setEditingRules] = useState(false);
  const { documentation } = helpServices;
  const { lastFix, selectedKeys, isFixingSelected } = fixes;
  // Zero both without a review and for a review that found nothing; the fix button and the summary
  // stay away in either case.
  const total = review?.findings.length ?? 0;
  // An empty selection stands for everything. With 3 findings and none selected, 0 falls back to 3
  // and the button offers to fix all issues; with 2 selected it offers 2.
  const selection = issuesText(selectedKeys.size || total, total);
  // Uses the count stored with the last fix, since the selection may have changed after it began.
  const lastSelection = lastFix && issuesText(lastFix.count, total);
  // While a fix of the selection runs, the busy button takes this place. Keeping the whole
  // condition in a const also lets TypeScript narrow lastFix and lastSelection where the button is
  // drawn.
  const showsLastFix = lastFix && lastSelection && !isFixingSelected;
  // The opposite of showsLastFix as long as there are findings, so the two fix buttons do not
  // appear together. The run button is the main one only if a review exists and no fix is offered,
  // which leaves at most one button in ink.
  const offersFix = total > 0 && !showsLastFix;

  return (
    <header className="sticky top-0 z-1 flex min-h-bar flex-col justify-center gap-2 border-b bg-paper py-1 pr-2 pl-3">
      <div className="flex flex-wrap items-center gap-2">
        <div className="mr-auto flex items-center gap-1.5">
          <Shield className="text-2" />
          <h2 className="font-semibold">{t("preview.securityReview.securityReview")}</h2>
          {documentation && (
            <IconButton
              size="sm"
              label={t("preview.securityReview.openSecurityReviewDocumentation")}
              onClick={() => openExternalUrl(`${documentation}/guides/security-review`)}
            >
              <CircleHelp />
            </IconButton>
          )}
        </div>
        <div className="flex flex-wrap gap-2">
          <Tooltip text={t("preview.securityReview.editSecurityRules")}>
            <Button size="sm" variant="ghost" onClick={() => setEditingRules(true)}>
              <Pencil />
              {t("preview.securityReview.editRules")}
            </Button>
          </Tooltip>
          {showsLastFix && (
            <ShowFixButton
              label={t("preview.securityReview.showFix2", { lastSelection })}
              subject={t(lastSelection)}
              disabled={run.isRunning}
              onShow={lastFix.onShow}
              onRerun={lastFix.onRerun}
            />
          )}
          <RunSecurityReviewButton {...run} isMain={review !== undefined && !offersFix} />
          {offersFix && (
            <Button
              size="sm"
              variant="ink"
              busy={isFixingSelected}
              disabled={run.isRunning}
              onClick={fixes.fixSelected}
            >
              {!isFixingSelected && <Wrench />}
              {isFixingSelected
                ? t("preview.securityReview.fixing", { selection: lastSelection ?? selection })
                : t("preview.securityReview.fix", { selection })}
            </Button>
          )}
        </div>
      </div>
      {review && total > 0 && <SecurityReviewSummary review={review} />}
      <SecurityRulesDialog appId={appId} open={isEditingRules} onOpenChange={setEditingRules} />
    </header>
  );
}

/**
 * The busy state replaces the shield icon as well as the label.
 */
export function RunSecurityReviewButton({
  isRunning,
  onRun,
  isMain,
}: RunProps & { isMain: boolean }) {
  const { t } = useTranslator("home");
  return (
    <Button size="sm" variant={isMain ? "ink" : "line"} busy={isRunning} onClick={onRun}>
      {!isRunning && <Shield />}
      {isRunning
        ? t("preview.securityReview.runningReview")
        : t("preview.securityReview.runReview")}
    </Button>
  );
}

export function LastReviewed({ review }: { review: SecurityReview }) {
  const { t } = useTranslator("home");
  // A second translator without a namespace, because formatReviewAge looks its text up by a full
  // key that begins with home.
  const translator = useTranslator();
  // The age is worked out from the time passed in, not from a clock read during rendering. Below
  // 60,000 ms it reads as just now, which includes a timestamp slightly ahead of this clock.
  const age = useTime((now) => formatReviewAge(review.timestamp, now, translator));
  return (
    <div className="text-small text-3">
      {t("preview.securityReview.lastReviewed", {
        timestamp: age,
      })}
    </div>
  );
}

function SecurityReviewSummary({ review }: { review: SecurityReview }) {
  // Grouping keeps the levels in the order in which the review first names them, so the badges
  // below go through securityLevels instead. A level without findings has no entry in the map and
  // gets no badge.
  const byLevel = Map.groupBy(review.findings, ({ level }) => level);
  return (
    <div className="flex flex-wrap items-center gap-2">
      <LastReviewed review={review} />
      {securityLevels.map(
        (level) =>
          byLevel.has(level) && (
            <SecurityLevelBadge key={level} level={level} count={byLevel.get(level)?.length} />
          ),
      )}
    </div>
  );
}
