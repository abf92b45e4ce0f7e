/*
 * Asks for confirmation when a branch switch is held up by an unfinished merge or rebase. Whether
 * the dialog is open follows from ops.switchBlocked alone; the buttons just send events and leave
 * it to ops to clear that value. A local copy of the last block supplies the texts.
 */
import { useState } from "react";
import { Banner } from "#ui/kit/banner.tsx";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { type GitHubOps, newGitHubOperationId } from "../ops/use-github-ops.ts";

/**
 * Keyed by blockingOp, whose value also forms the title's translation key, so another kind of
 * operation needs an entry here and a title text.
 */
const names = {
  merge: phrase("home:integrations.github.merge"),
  rebase: phrase("home:integrations.github.rebase"),
};

/** Offers to abort the merge or the rebase that keeps the user from another branch. */
export function BlockedSwitchDialog({ ops }: { ops: GitHubOps }) {
  const { t } = useTranslator("home");
  const { switchBlocked } = ops;
  // Keeps the texts while the dialog fades out.
  const [shown, setShown] = useState(switchBlocked);
  // Setting state during render makes React render again at once with the new value. A null is not
  // copied, so the last block stays, and the comparison with shown ends the loop after one round.
  if (switchBlocked && switchBlocked !== shown) setShown(switchBlocked);
  // Nothing has been blocked yet since this mounted.
  if (!shown) return null;
  const { blockingOp: type, target, hasConflicts } = shown;
  return (
    <ConfirmDialog
      isOpen={switchBlocked !== null}
      title={t(`integrations.githubBranch.${type}InProgress`)}
      message={t("integrations.githubBranch.abortAction")}
      cancelText={t("integrations.githubBranch.keepWorking")}
      confirmText={t("integrations.githubBranch.abortAndSwitch", { type: names[type] })}
      confirmDisabled={!ops.capabilities.canAnswerBlockedSwitch}
      onCancel={() => ops.send({ type: "BLOCKED_DISMISSED" })}
      onConfirm={() =>
        ops.send({ type: "ABORT_AND_SWITCH_CONFIRMED", operationId: newGitHubOperationId() })
      }
    >
      <div className="flex flex-col gap-3">
        <p>
          {t("integrations.githubBranch.operationInProgress", { type: names[type] })}{" "}
          {richText(t("integrations.githubBranch.switchingAborts", { target }), {
            branch: <span className="font-mono text-code wrap-anywhere" />,
          })}
        </p>
        {hasConflicts && (
          <Banner variant="warn" title={t("integrations.githubBranch.unresolvedConflicts")}>
            {t("integrations.githubBranch.abortWarning")}
          </Banner>
        )}
        <p>{t("integrations.githubBranch.abortConfirmation", { type: names[type] })}</p>
      </div>
    </ConfirmDialog>
  );
}
