import { useState } from "react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { WebLink } from "#ui/shared/web-link.tsx";
import { helpServices } from "#ui/base/help-services.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { GitHubOps } from "../ops/use-github-ops.ts";

/** The failure of the last operation, with the ways out of it. */
export function SyncFailure({ ops }: { ops: GitHubOps }) {
  const { t } = useTranslator("home");
  const { banner, errorCode, capabilities } = ops;
  const isToldByConflictBox = ops.conflicts !== null && errorCode === "MERGE_CONFLICT";
  if (banner?.kind !== "error" || isToldByConflictBox) return null;
  return (
    <div className="flex flex-col items-start gap-2">
      <Banner variant="danger" className="self-stretch">
        {banner.message}{" "}
        {helpServices.documentation && (
          <WebLink url={`${helpServices.documentation}/integrations/github#troubleshooting`}>
            {t("integrations.github.seeTroubleshooting")}
          </WebLink>
        )}
      </Banner>
      {ops.state.type === "rebase-paused" && <RebaseRecovery ops={ops} />}
      {errorCode === "NON_FAST_FORWARD" && <ForcePush ops={ops} />}
      {errorCode === "NEW_SECRETS" && (
        <Button
          variant="danger-line"
          disabled={!capabilities.canSync}
          onClick={() => ops.request({ type: "push", mode: "normal", withSecrets: true })}
        >
          {t("integrations.github.pushWithSecrets")}
        </Button>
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

function RebaseRecovery({ ops }: { ops: GitHubOps }) {
  const { t } = useTranslator("home");
  const disabled = !ops.capabilities.canRecoverRebase;
  return (
    <>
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
        <Button
          variant="danger-line"
          disabled={disabled}
          onClick={() => ops.request({ type: "push", mode: "lease" })}
        >
          {t("integrations.github.safeForcesPush")}
        </Button>
      </div>
    </>
  );
}

function ForcePush({ ops }: { ops: GitHubOps }) {
  const { t } = useTranslator("home");
  const [isAsking, setAsking] = useState(false);
  const disabled = !ops.capabilities.canForcePush;
  return (
    <>
      <p className="text-2">{t("integrations.github.syncAgainMergeWhat")}</p>
      <Button variant="danger-line" disabled={disabled} onClick={() => setAsking(true)}>
        {t("integrations.github.forcePushDangerous")}
      </Button>
      <ConfirmDialog
        isOpen={isAsking}
        title={t("integrations.github.forcePushWarning")}
        message={t("integrations.github.forcePushDescription")}
        confirmText={t("integrations.github.forcePush")}
        confirmDisabled={disabled}
        onCancel={() => setAsking(false)}
        onConfirm={() => {
          setAsking(false);
          ops.request({ type: "push", mode: "force" });
        }}
      >
        <Banner variant="warn" title={t("integrations.github.dangerousNonReversible")}>
          <ul className="list-disc pl-4">
            <li>{t("integrations.github.overwriteRemote")}</li>
            <li>{t("integrations.github.deleteRemoteCommits")}</li>
          </ul>
        </Banner>
        <p className="mt-3 text-2">{t("integrations.github.onlyProceedCertain")}</p>
      </ConfirmDialog>
    </>
  );
}
