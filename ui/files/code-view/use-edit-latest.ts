/*
 * Decides whether the file of a shown diff can be edited at the latest version, and takes the user
 * there. Without a checkout, the edit selects the file and closes the diff at once. With an old
 * version checked out, a mutation first closes the preview, then reloads the app, and opens the
 * file if the latest version still has it. The result also tells the code view when to show
 * progress or a notice in place of the files.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import { useSetAtom } from "jotai";
import { useEffect, useRef, useState } from "react";
import type { AppDetails } from "#bridge/contracts/app.ts";
import { leaveStagedDiffAtom } from "#ui/shared/versions/commit/dialog-state.ts";
import { isVersionCheckedOut, isVersionPaneTransitioning } from "#ui/shared/versions/state.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { useApp } from "#ui/base/data/use-apps.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { selectedCodeFileAtom } from "#ui/base/state/panels.ts";
import { showWarning } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { ShownDiff } from "./use-shown-diff.ts";

export type EditLatest = ReturnType<typeof useEditLatest>;

/** Leaves a diff, and the old version if one is checked out, to edit the diff's file. */
export function useEditLatest({ id: appId, files }: AppDetails, diff: ShownDiff | null) {
  const { t } = useTranslator("home");
  const queryClient = useQueryClient();
  const { refreshApp } = useApp(appId);
  const { state, send, sendAndWaitForMutation, getState } = useVersionPreview(appId);
  const selectFile = useSetAtom(selectedCodeFileAtom);
  const leaveStagedDiff = useSetAtom(leaveStagedDiffAtom);
  const isCheckedOut = isVersionCheckedOut(state);
  /** The old version stayed checked out, although this window has let go of it. */
  const [isHeld, setHeld] = useState(false);
  // Setting state while rendering makes React render again at once, so no outdated notice appears.
  // The condition is false in that second pass, which ends it.
  if (isHeld && !isCheckedOut) setHeld(false);

  const isMounted = useRef(false);
  useEffect(() => {
    // Set in the effect and not just as the initial value, since strict mode runs the cleanup once
    // and then the effect again.
    isMounted.current = true;
    return () => void (isMounted.current = false);
  }, []);

  const editLatestVersionFile = async (path: string) => {
    selectFile(null);
    await sendAndWaitForMutation({ type: "CLOSE" });
    // The cached text may be that of the old version. It is dropped after the checkout is closed,
    // as a read before that could fill the cache with it again.
    queryClient.removeQueries({ queryKey: queryKeys.appFiles.content({ appId, filePath: path }) });
    const reloaded = isVersionCheckedOut(getState()) ? null : await refreshApp();
    if (!isMounted.current) return;
    // Read afresh, because the state captured at render is outdated after the waits above.
    const isStillCheckedOut = isVersionCheckedOut(getState());
    setHeld(isStillCheckedOut);
    if (isStillCheckedOut || !reloaded?.isSuccess)
      showWarning(t("preview.editLatestVersionUnavailable", { path }));
    else if (reloaded.data.files.includes(path)) selectFile({ path });
    else showWarning(t("preview.editLatestVersionMissing", { path }));
  };
  const returning = useMutation({
    mutationFn: editLatestVersionFile,
    onMutate: () => setHeld(false),
    onError: () => setHeld(true),
  });

  const findObstacle = () => {
    if (!diff?.path) return t("preview.editDisabledNoFile");
    if (returning.isPending || isVersionPaneTransitioning(state))
      return t("preview.editDisabledBusy");
    // The file list is not consulted here, as it may be that of the old version; the mutation
    // checks it after the reload.
    if (isCheckedOut)
      return diff.versionId === null ? t("preview.editDisabledHistoricalCheckout") : undefined;
    return files.includes(diff.path) ? undefined : t("preview.editDisabledMissingAtLatest");
  };
  const disabledReason = findObstacle();

  const edit = () => {
    if (!diff?.path || disabledReason) return;
    leaveStagedDiff(appId);
    if (isCheckedOut) {
      returning.mutate(diff.path);
      return;
    }
    selectFile({ path: diff.path });
    if (diff.versionId !== null) send({ type: "CLOSE_VERSION_DIFF" });
  };

  const describeHold = () => {
    if (state.type === "recovery-required") return t("preview.historicalCheckoutNotReleased");
    return isHeld ? t("preview.historicalCheckoutHeldElsewhere") : null;
  };
  return {
    edit,
    disabledReason,
    isBusy: returning.isPending,
    isReturning: returning.isPending || state.type === "returning",
    /** Why the app cannot leave the old version. */
    holdNotice: isCheckedOut ? describeHold() : null,
  };
}
