/*
 * Offers the ways on after a failed operation or during a paused rebase. The error code and the
 * state type decide which buttons appear, and the capabilities whether they can be used. Ordinary
 * ways out go straight to the ops object as requests. A forced push takes two steps: the host
 * first describes what would be published and replaced, and only a confirmation of that list sends
 * the request.
 */
import { useMutation } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { WebLink } from "#ui/shared/web-link.tsx";
import { helpServices } from "#ui/base/help-services.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { GitHubOps } from "../ops/use-github-ops.ts";
import { CommitList } from "../ops/commit-list.tsx";
import { PublishedFiles } from "./publish-review.tsx";

/** The failure of the last operation, with the ways out of it. */
export function SyncFailure({ ops }: { ops: GitHubOps }) {
  const { t } = useTranslator("home");
  const { banner, errorCode, capabilities } = ops;
  // The conflict box already explains a merge conflict, so the error isn't told twice. Both
  // conditions matter: with the MERGE_CONFLICT code but no conflicts there is no such box, and the
  // banner has to appear here.
  const isToldByConflictBox = ops.conflicts !== null && errorCode === "MERGE_CONFLICT";
  if (banner?.kind !== "error" || isToldByConflictBox) return null;
  return (
    <div className="flex flex-col items-start gap-2">
      <Banner variant="danger" className="self-stretch whitespace-pre-line">
        {banner.message}{" "}
        {helpServices.documentation && (
          <WebLink url={`${helpServices.documentation}/integrations/github#troubleshooting`}>
            {t("integrations.github.seeTroubleshooting")}
          </WebLink>
        )}
      </Banner>
      {errorCode === "NON_FAST_FORWARD" && ops.state.type !== "rebase-paused" && (
        <>
          <p className="text-2">{t("integrations.github.syncAgainMergeWhat")}</p>
          <ForcePush ops={ops} mode="force" disabled={!capabilities.canForcePush}>
            {t("integrations.github.forcePushDangerous")}
          </ForcePush>
        </>
      )}
      {errorCode === "DIVERGENT_BRANCHES" && (
        <Button
          disabled={!capabilities.canRebaseAndSync}
          onClick={() => ops.request({ type: "rebase" })}
        >
          {t("integrations.github.rebaseAndSync")}
        </Button>
      )}
    </div>
  );
}

/** The ways out of a paused rebase. */
export function RebaseRecovery({ ops }: { ops: GitHubOps }) {
  const { t } = useTranslator("home");
  if (ops.state.type !== "rebase-paused") return null;
  // One capability governs aborting, continuing and the forced push alike, so the three are
  // enabled and disabled together.
  const disabled = !ops.capabilities.canRecoverRebase;
  return (
    <div className="flex flex-col items-start gap-2">
      {ops.errorCode !== "REBASE_IN_PROGRESS" && (
        <p className="text-2">{t("integrations.github.rebaseInProgress")}</p>
      )}
      <div className="flex flex-wrap gap-2">
        <Button disabled={disabled} onClick={() => ops.request({ type: "rebase-abort" })}>
          {t("integrations.github.abortRebase")}
        </Button>
        <Button disabled={disabled} onClick={() => ops.request({ type: "rebase-continue" })}>
          {t("integrations.github.continueRebase")}
        </Button>
        <ForcePush ops={ops} mode="lease" disabled={disabled}>
          {t("integrations.github.safeForcesPush")}
        </ForcePush>
      </div>
    </div>
  );
}

interface ForcePushProps {
  ops: GitHubOps;
  /**
   * "force" is offered after a rejected push, "lease" during a paused rebase. The dialog and the
   * data sent with the request are the same for both.
   */
  mode: "force" | "lease";
  /**
   * Applies to the confirm button too. If the capability is lost while the dialog is open, the
   * push can no longer be confirmed.
   */
  disabled: boolean;
  children: ReactNode;
}

/** Replaces no commit on GitHub that its question has not listed. */
function ForcePush({ ops, mode, disabled, children }: ForcePushProps) {
  const { t } = useTranslator("home");
  const { appId } = ops;
  // A mutation rather than a query, because the description is wanted on a click and not on
  // render. Its data doubles as the open state of the dialog: a result opens it, reset closes it,
  // and a failed request leaves it closed with an error toast.
  const list = useMutation({
    mutationFn: () => ipcClient.github.describePush({ appId }),
    meta: { showErrorToast: true },
  });
  // The dialog is rendered even while closed, so the defaults have to cover the time before there
  // is data.
  const { commit: seen, files = [], fileServers = [], replaced } = list.data ?? {};
  // Without a replaced part there is no head to send and the list is empty, so the dialog says
  // that no commits disappear. With two commits, count is 2 and the warning lists them.
  const { head: replaces, commits = [] } = replaced ?? {};
  const count = commits.length;
  return (
    <>
      <Button
        variant="danger-line"
        busy={list.isPending}
        disabled={disabled}
        onClick={() => list.mutate()}
      >
        {children}
      </Button>
      <ConfirmDialog
        isOpen={list.data !== undefined}
        title={t("integrations.github.forcePushWarning")}
        message={t("integrations.github.forcePushDescription")}
        confirmText={t("integrations.github.forcePush")}
        confirmDisabled={disabled}
        onCancel={list.reset}
        onConfirm={() => {
          // Clears the data and so closes the dialog. The values sent next were read during the
          // render that showed the list, so they still match what the user confirmed.
          list.reset();
          // "replaces" names the head whose commits were listed as disappearing, and "seen" the
          // commit whose files were listed. Leaving either out would detach the push from what was
          // confirmed.
          ops.request({ type: "push", mode, replaces, seen });
        }}
      >
        {count > 0 ? (
          <Banner variant="warn" title={t("integrations.github.commitsDisappear", { count })}>
            {t("integrations.github.commitsKeptHere")}
            <CommitList commits={commits} />
          </Banner>
        ) : (
          t("integrations.github.noCommitsDisappear")
        )}
        <PublishedFiles files={files} fileServers={fileServers} />
      </ConfirmDialog>
    </>
  );
}
