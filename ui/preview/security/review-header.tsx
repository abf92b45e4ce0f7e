import { CircleHelp, Pencil, Shield, Wrench } from "lucide-react";
import { useState } from "react";
import type { SecurityReview } from "#bridge/contracts/security.ts";
import { countOf } from "#bridge/shared/count-of.ts";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { openExternalUrl } from "#ui/shared/open-external-url.ts";
import { SecurityLevelBadge, securityLevels } from "#ui/shared/security-level.tsx";
import { useNow } from "#ui/base/hooks/use-now.ts";
import { helpServices } from "#ui/base/help-services.ts";
import { formatReviewAge } from "./findings.ts";
import { ShowFixButton } from "./fix-buttons.tsx";
import { SecurityRulesDialog } from "./rules-dialog.tsx";
import type { SecurityFixes } from "./use-security-fixes.ts";

interface RunProps {
  isRunning: boolean;
  onRun(): void;
}

interface SecurityReviewHeaderProps extends RunProps {
  appId: number;
  review: SecurityReview | undefined;
  fixes: SecurityFixes;
}

export function SecurityReviewHeader({ appId, review, fixes, ...run }: SecurityReviewHeaderProps) {
  const [isEditingRules, setEditingRules] = useState(false);
  const { documentation } = helpServices;
  const { lastFix, selectedKeys, isFixingSelected } = fixes;
  const total = review?.findings.length ?? 0;
  const selection = selectedKeys.size === 0 ? "all issues" : countOf(selectedKeys.size, "issue");
  const lastSelection =
    lastFix && (lastFix.count === total ? "all issues" : countOf(lastFix.count, "issue"));
  const showsLastFix = lastFix && lastSelection && !isFixingSelected;
  const offersFix = total > 0 && !showsLastFix;

  return (
    <header className="sticky top-0 z-1 flex flex-col gap-2 border-b bg-paper px-3 py-2">
      <div className="flex flex-wrap items-center gap-2">
        <div className="mr-auto flex items-center gap-1.5">
          <Shield className="text-2" />
          <h2 className="font-semibold">Security Review</h2>
          {documentation && (
            <IconButton
              size="sm"
              label="Open Security Review documentation"
              onClick={() => openExternalUrl(`${documentation}/guides/security-review`)}
            >
              <CircleHelp />
            </IconButton>
          )}
        </div>
        <div className="flex flex-wrap gap-2">
          <Tooltip text="Edit security rules">
            <Button size="sm" variant="ghost" onClick={() => setEditingRules(true)}>
              <Pencil />
              Edit rules
            </Button>
          </Tooltip>
          {showsLastFix && (
            <ShowFixButton
              label={`Show fix for ${lastSelection}`}
              subject={lastSelection}
              disabled={run.isRunning}
              onShow={lastFix.onShow}
              onRerun={lastFix.onRerun}
            />
          )}
          <RunSecurityReviewButton {...run} isMain={!offersFix} />
          {offersFix && (
            <Button
              size="sm"
              variant="ink"
              busy={isFixingSelected}
              disabled={run.isRunning}
              onClick={fixes.fixSelected}
            >
              {!isFixingSelected && <Wrench />}
              {isFixingSelected ? `Fixing ${lastSelection ?? selection}...` : `Fix ${selection}`}
            </Button>
          )}
        </div>
      </div>
      {review && total > 0 && <SecurityReviewSummary review={review} />}
      <SecurityRulesDialog appId={appId} open={isEditingRules} onOpenChange={setEditingRules} />
    </header>
  );
}

export function RunSecurityReviewButton({
  isRunning,
  onRun,
  isMain,
}: RunProps & { isMain: boolean }) {
  return (
    <Button size="sm" variant={isMain ? "ink" : "line"} busy={isRunning} onClick={onRun}>
      {!isRunning && <Shield />}
      {isRunning ? "Running review..." : "Run review"}
    </Button>
  );
}

export function LastReviewed({ review }: { review: SecurityReview }) {
  return (
    <div className="text-small text-3">
      Last reviewed {formatReviewAge(review.timestamp, useNow())}
    </div>
  );
}

function SecurityReviewSummary({ review }: { review: SecurityReview }) {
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
