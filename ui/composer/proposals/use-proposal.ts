/*
 * Loads what a chat's last answer proposes and carries out the user's decision on it.
 * `useProposal` serves rendering, and `useNewProposal` gives a function for the moment an answer
 * ends; both use one query, so they share its cache entry. A proposal awaits a decision only if it
 * belongs to the last message and that message is an answer without an approval state. After a
 * decision, `refresh` loads the chat and the proposal anew, which brings that state up to date.
 */
import { useIsMutating, useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { useStore } from "jotai";
import type { ChatMessage } from "#bridge/contracts/chat.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { takeStoredMessages } from "#ui/shared/chat-stream/messages.ts";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { useScreenshotManager } from "#ui/shared/preview/screenshot/provider.ts";
import { chatQuery } from "#ui/base/data/chat-cache.ts";
import { useChatMessagesSelector } from "#ui/base/data/use-chat-messages.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { chatMessagesAtom } from "#ui/base/state/chats.ts";
import { isPreviewOpenAtom } from "#ui/base/state/panels.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { getTelemetry } from "#ui/base/telemetry/telemetry.ts";
import { showExternalFilesCommitNotice } from "#ui/base/toasts/external-files-notice.ts";
import { showWarning } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useChatError } from "../chat/use-chat-error.ts";

const proposalQuery = (chatId: number) => ({
  queryKey: queryKeys.proposals.detail({ chatId }),
  queryFn: () => ipcClient.proposal.getProposal({ chatId }),
  meta: { showErrorToast: true },
});

/** What the chat's last answer proposes. */
export function useProposal(chatId: number) {
  const { isStreaming } = useChatStream();
  const { data, isLoading, error } = useQuery(proposalQuery(chatId));
  // A chat that is opened in mid-answer gets the changes that the answer has made so far.
  const proposalResult = isStreaming && data?.proposal.type === "code-proposal" ? null : data;
  // A proposal may be older than the messages: one for message 7 does not await a decision once
  // the last answer is message 9.
  const undecidedAnswerId = useChatMessagesSelector(chatId, undecidedLastAnswerId);
  const awaitsDecision =
    proposalResult?.proposal.type === "code-proposal" &&
    proposalResult.messageId === undecidedAnswerId;
  return { proposalResult, isLoading, error, awaitsDecision };
}

/**
 * Returns a function that waits for what an answer which has just ended proposes, and tells whether
 * that awaits a decision.
 */
export function useNewProposal(chatId: number): () => Promise<boolean> {
  const store = useStore();
  const queryClient = useQueryClient();
  return async () => {
    const query = proposalQuery(chatId);
    // Counts on the fetch having been started already when the answer ended. If none is running,
    // nothing new is on its way and the function does not wait.
    if (queryClient.isFetching(query) === 0) return false;
    // Joins the fetch that is running instead of sending a second request. A failure counts as no
    // proposal.
    const found = await queryClient.fetchQuery(query).catch(() => null);
    // Read after the wait, so that messages which came in meanwhile are taken into account.
    const answerId = undecidedLastAnswerId(store.get(chatMessagesAtom).get(chatId));
    return found?.proposal.type === "code-proposal" && found.messageId === answerId;
  };
}

/**
 * Null for a chat without messages, for one that ends with the user's message and for an answer
 * already decided on.
 */
function undecidedLastAnswerId(messages: readonly ChatMessage[] | undefined): number | null {
  const last = messages?.at(-1);
  return last?.role === "assistant" && !last.approvalState ? last.id : null;
}

/** Approves or rejects a proposal. A failure shows in the chat's error banner. */
export function useProposalDecision(proposal: { chatId: number; messageId: number }) {
  const { t } = useTranslator("chat");
  const { chatId } = proposal;
  const store = useStore();
  const queryClient = useQueryClient();
  const { settings } = useSettings();
  const { setError } = useChatStream();
  const { closeError } = useChatError(chatId);
  const { requestCapture } = useScreenshotManager();

  const refresh = async () => {
    // The stale time of 0 forces a request even if the cached chat is recent. If it fails, the
    // messages in the store stay as they are, and the proposal is still loaded anew.
    const [chat] = await Promise.all([
      queryClient.fetchQuery({ ...chatQuery(chatId), staleTime: 0 }).catch(() => null),
      queryClient.invalidateQueries({ queryKey: queryKeys.proposals.detail({ chatId }) }),
    ]);
    if (chat) takeStoredMessages(store, chatId, chat.messages);
  };
  const reportFailure = (verb: "approving" | "rejecting") => (error: Error) => {
    console.error(`Error ${verb} proposal:`, error);
    setError(errorMessage(error) || t(`composer.proposals.failedWhile.${verb}`));
  };

  // The key holds the chat's ID, so approvals in other chats do not lock this one's buttons.
  const approvalKey = queryKeys.proposals.approval({ chatId });
  // An approval goes on while the user looks at another chat.
  const isApproving = useIsMutating({ mutationKey: approvalKey }) > 0;
  const approval = useMutation({
    mutationKey: approvalKey,
    mutationFn: async () => {
      getTelemetry().capture("chat:approve");
      // Read before the request, because the user may select another app while it runs; the
      // screenshot below belongs to this one.
      const appId = store.get(selectedAppIdAtom);
      const result = await ipcClient.proposal.approveProposal(proposal);
      const { extraFiles: files, extraFilesError, warningMessages = [] } = result;
      if (files?.length) showExternalFilesCommitNotice({ files, error: extraFilesError });
      for (const message of warningMessages) showWarning(message);
      // A failure can also arrive as an ordinary result, which does not reach `onError`. It is
      // reported here and takes no screenshot, but `onSettled` still follows. The notices above
      // are shown in either case.
      if (!result.success) {
        setError(result.error || t("composer.proposals.failedWhile.approving"));
        return;
      }
      if (appId !== null) requestCapture(appId, "commit");
    },
    onError: reportFailure("approving"),
    // Runs after success and failure alike. The returned promise keeps the mutation pending until
    // the refresh is over, so the buttons do not come back for a proposal that has just been
    // decided on.
    onSettled: () => {
      const isShown = store.get(selectedChatIdAtom) === chatId;
      if (settings?.autoExpandPreviewPanel && isShown) store.set(isPreviewOpenAtom, true);
      return refresh();
    },
  });
  const rejection = useMutation({
    mutationFn: () => {
      getTelemetry().capture("chat:reject");
      return ipcClient.proposal.rejectProposal(proposal);
    },
    onError: reportFailure("rejecting"),
    onSettled: refresh,
  });

  /** What an earlier try has said need not be true any more. */
  const decide = (decision: { mutate: () => void }) => () => {
    // Has to come first, or it could close the error of the new try.
    closeError();
    decision.mutate();
  };

  return {
    approveProposal: decide(approval),
    rejectProposal: decide(rejection),
    isApproving,
    isRejecting: rejection.isPending,
    isApprovable: !isApproving && !rejection.isPending,
  };
}
