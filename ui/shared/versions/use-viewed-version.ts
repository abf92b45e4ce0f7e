import { useAtomValue } from "jotai";
import { errorMessage } from "#bridge/shared/errors.ts";
import { showError, showWarning } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { isPreviewPageLoadingAtom } from "../preview/state.ts";
import { isVersionCheckedOut, originBranchOf, selectViewedVersionId } from "./state.ts";
import { useVersionPreview } from "./use-version-preview.ts";
import { useVersions } from "#ui/base/data/use-versions.ts";

/** The old version that an app's folder holds, or whose diff is shown; null on the latest one. */
export function useViewedVersion(appId: number | null) {
  const { t } = useTranslator("home");
  const { state, send, sendAndWaitForMutation, getState } = useVersionPreview(appId);
  const isCheckedOut = isVersionCheckedOut(state);
  const id = selectViewedVersionId(state);
  const { versions } = useVersions(id ? appId : null, originBranchOf(state));
  const isPageLoading = useAtomValue(isPreviewPageLoadingAtom);
  if (!id) return null;

  const leaveCheckout = async () => {
    try {
      await sendAndWaitForMutation({ type: "CLOSE" });
      if (isVersionCheckedOut(getState()))
        showWarning(t("preview.historicalCheckoutHeldElsewhere"));
    } catch (error) {
      // A return that failed has its own notice.
      if (getState().type !== "recovery-required") showError(errorMessage(error));
    }
  };
  const version = versionNumber(id, versions);
  const label = () => {
    const { type } = state;
    if (type === "returning") return t("preview.returningToLatestVersion");
    if (type === "restoring") return t("preview.history.restoring");
    const isOpening = type === "resolving-origin" || type === "checking-out";
    return isOpening || (type === "previewing" && isPageLoading)
      ? t("preview.openingVersion", { version })
      : t("preview.viewingVersion", { version });
  };
  return {
    isCheckedOut,
    label: label(),
    exit() {
      // A version that is still being checked out has to be left as well.
      if (state.type === "viewing-diff") send({ type: "CLOSE_VERSION_DIFF" });
      else if (state.type === "recovery-required") send({ type: "RETRY_RETURN" });
      else void leaveCheckout();
    },
  };
}

/** Counted from the oldest; the start of the id if the list lacks it. */
function versionNumber(id: string, newestFirst: readonly { oid: string }[]): string {
  const position = newestFirst.findIndex(({ oid }) => oid.startsWith(id) || id.startsWith(oid));
  return position < 0 ? id.slice(0, 7) : String(newestFirst.length - position);
}
