import { useAtomValue } from "jotai";
import { useEffect } from "react";
import { noBranch } from "#bridge/shared/git-ref.ts";
import { useChatStream } from "#ui/machines/chat-stream/use-chat-stream.ts";
import { LoadingBar } from "#ui/kit/loading-bar.tsx";
import { isVersionPaneTransitioning } from "#ui/shared/versions/state.ts";
import { useCurrentBranch } from "#ui/base/data/use-repository-status.ts";
import { useVersionPreview } from "#ui/shared/versions/use-version-preview.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { BranchNotice } from "./branch-notice.tsx";
import { UncommittedChangesBanner } from "./uncommitted-changes-banner.tsx";

/** What stands under the chat's header while the app's repository is busy or wants attention. */
export function RepositoryNotices({ appId }: { appId: number }) {
  const chatId = useAtomValue(selectedChatIdAtom);
  const { isStreaming } = useChatStream();
  const { state, isPaneVisible } = useVersionPreview(appId);
  const { branchInfo, refetchBranchInfo } = useCurrentBranch(appId);
  // A turn or a terminal may have switched the branch, and nobody announces that.
  useEffect(() => {
    if (chatId !== null && !isStreaming) void refetchBranchInfo({ cancelRefetch: false });
  }, [refetchBranchInfo, chatId, isStreaming]);

  const branch = isPaneVisible ? undefined : branchInfo?.branch;
  return (
    <div className="relative shrink-0">
      <LoadingBar
        isVisible={isVersionPaneTransitioning(state)}
        className="absolute inset-x-0 -top-px"
      />
      {branch && branch !== "main" && branch !== noBranch && (
        <BranchNotice appId={appId} branch={branch} />
      )}
      {branch && !isStreaming && <UncommittedChangesBanner appId={appId} />}
    </div>
  );
}
