/*
 * Warns about the current branch and picks one of two ways to "main". Renaming is a plain mutation
 * that refreshes the branch queries itself, while switching is sent as an event to the version
 * preview, whose state then tells the button whether it is busy or allowed.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface BranchNoticeProps {
  appId: number;
  branch: string;
  hasMain: boolean;
}

/** Says that the app is not on "main", and offers the way there if there is one. */
export function BranchNotice({ appId, branch, hasMain }: BranchNoticeProps) {
  const { t } = useTranslator("chat");
  // An existing main wins: on "master" with a main beside it, the offer is to switch, since a
  // rename would collide with the existing branch. On "develop" without a main the banner has no
  // button.
  return (
    <Banner
      variant="warn"
      className="mx-3 mt-2"
      action={
        hasMain ? (
          <SwitchToMainButton appId={appId} />
        ) : (
          branch === "master" && <RenameMasterButton appId={appId} />
        )
      }
    >
      {t("header.onBranch", { name: branch })}
    </Banner>
  );
}

function RenameMasterButton({ appId }: { appId: number }) {
  const { t } = useTranslator("chat");
  const queryClient = useQueryClient();
  const { mutate, isPending } = useMutation({
    mutationFn: () =>
      ipcClient.app.renameBranch({ appId, oldBranchName: "master", newBranchName: "main" }),
    // The mutation stays pending until this promise settles, so the button is busy while the
    // branch is read again, and the success toast comes after the refresh.
    async onSuccess() {
      await queryClient.invalidateQueries({ queryKey: queryKeys.branches.byApp({ appId }) });
      showSuccess(t("header.masterRenamed"));
    },
    onError: (error) => showError(errorMessage(error)),
  });
  return (
    <Button size="sm" busy={isPending} onClick={() => mutate()}>
      {t(isPending ? "header.renaming" : "header.renameMasterToMain")}
    </Button>
  );
}

function SwitchToMainButton({ appId }: { appId: number }) {
  const { t } = useTranslator("chat");
  // There is no local pending flag: the state is that of the app's version preview, so a branch
  // switch started elsewhere makes this button busy too.
  const { state, projection, send } = useVersionPreview(appId);
  const isSwitching = state.type === "switching-branch";
  return (
    <Button
      size="sm"
      busy={isSwitching}
      disabled={!projection.capabilities.canSwitchBranch}
      onClick={() => send({ type: "SWITCH_BRANCH", appId, branch: "main" })}
    >
      {t(isSwitching ? "header.checkingOut" : "header.switchToMainBranch")}
    </Button>
  );
}
