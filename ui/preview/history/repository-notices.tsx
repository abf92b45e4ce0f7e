/*
 * Shows a loading bar during a version switch and, below it, banners for a checked-out version, a
 * branch other than main, a detached state and uncommitted changes. Each banner has its own
 * condition, so several can stand together. While the version pane is visible, all of them give
 * way and just the loading bar can appear.
 */
import { useIsMutating } from "@tanstack/react-query";
import { noBranch } from "#bridge/shared/git-ref.ts";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { LoadingBar } from "#ui/kit/loading-bar.tsx";
import { isVersionPaneTransitioning } from "#ui/shared/versions/state.ts";
import { useCurrentBranch } from "#ui/base/data/use-repository-status.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { useViewedVersion } from "#ui/shared/versions/use-viewed-version.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { BranchNotice } from "./branch-notice.tsx";
import { UncommittedChangesBanner } from "./uncommitted-changes-banner.tsx";

/** What stands under the chat's header while the app's repository is busy or wants attention. */
export function RepositoryNotices({ appId }: { appId: number }) {
  const { t } = useTranslator("home");
  const { isStreaming } = useChatStream();
  // What an answer changes becomes a version when it is applied.
  const isApplying = useIsMutating({ mutationKey: queryKeys.proposals.all }) > 0;
  const { state, isPaneVisible } = useVersionPreview(appId);
  // `isStale` holds back the detached notice alone; the branch notice goes by the last known
  // status.
  const { branchInfo, isStale } = useCurrentBranch(appId);
  // Undefined while the pane is open, which switches off the branch, detached and uncommitted
  // notices at once. On "main" with the pane closed, the branch notice stays away, but uncommitted
  // changes can still be offered.
  const branch = isPaneVisible ? undefined : branchInfo?.branch;
  // Any value here suppresses the detached notice, while the banner with the exit button needs
  // `isCheckedOut` as well.
  const viewed = useViewedVersion(appId);
  return (
    <div className="relative shrink-0">
      <LoadingBar
        isVisible={isVersionPaneTransitioning(state)}
        className="absolute inset-x-0 -top-px"
      />
      {viewed?.isCheckedOut && !isPaneVisible && (
        <Banner
          variant="warn"
          className="mx-3 mt-2"
          action={
            <Button size="sm" aria-label={t("preview.exitVersionView")} onClick={viewed.exit}>
              {t("preview.exit")}
            </Button>
          }
        >
          {viewed.label}
        </Banner>
      )}
      {branch && branch !== "main" && branch !== noBranch && (
        <BranchNotice appId={appId} branch={branch} hasMain={branchInfo?.hasMain ?? false} />
      )}
      {/* After a crash, a toast offers the way back from the version that was shown. */}
      {branch && branchInfo?.isDetached && !isStale && !viewed && !("error" in state) && (
        <Banner variant="warn" className="mx-3 mt-2">
          {t("chat:header.noBranch")}
        </Banner>
      )}
      {branch && !isStreaming && !isApplying && <UncommittedChangesBanner appId={appId} />}
    </div>
  );
}
