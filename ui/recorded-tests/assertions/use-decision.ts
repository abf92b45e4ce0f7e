/*
 * Keeps the user's edits to a proposal, sends his decision to the host and passes the outcome to
 * the chat turn that waits for it. An approval goes in a fixed order: the host call, dropping the
 * edits, refreshing queries, toasts, and last the answer to the waiting turn or the start of a new
 * one. If the host call fails, nothing after it runs, so the edits remain for another attempt.
 * Closing follows the same path but starts no turn.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import { useAtom, useAtomValue } from "jotai";
import { useMemo } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { AssertionProposalItem } from "#bridge/shared/recorder/records.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import {
  useUserInputRequests,
  useUserInputRequestStore,
} from "#ui/shared/user-input/use-user-input.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { begunByChatAtom } from "#ui/base/state/begun.ts";
import { withEntry, withoutEntry } from "#ui/base/state/collections.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError, showSuccess, showWarning } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/**
 * Sent as the user's own message when no waiting turn could be answered, so it has to carry the
 * path and the task by itself.
 */
const runPrompt = (specPath: string) =>
  `I approved the assertions. Morvint Studio generated ${specPath} from my recording.

Run it with run_tests to make sure it actually works. If it fails, read the failure, decide whether the test or the app is wrong, fix it, and run it again until it passes — or tell me what's blocking it.`;

/** The plan as the user has edited it: he may look something up in another chat before he approves. */
function useEditedPlan(proposalId: string, chatId: number | null) {
  // The atom must stay the same between renders, so it is requested anew only for another
  // proposal. The id in its name tells the plans of different proposals apart.
  const plansAtom = useMemo(
    () => begunByChatAtom<AssertionProposalItem[]>(`test-assertions ${proposalId}`),
    [proposalId],
  );
  const [plans, setPlans] = useAtom(plansAtom);
  // Edits made while no chat is selected go under 0. They can't be approved in that state, because
  // proposal() throws.
  const key = chatId ?? 0;
  return {
    edited: plans.get(key),
    edit: (items: AssertionProposalItem[]) => setPlans((all) => withEntry(all, key, items)),
    // Starts from the current map rather than that of the render, as it runs after an await during
    // which other plans may have changed.
    forget: () => setPlans((all) => withoutEntry(all, key)),
  };
}

/** Approves or closes a proposal of the selected chat, and tells the turn that waits for it. */
export function useProposalDecision(proposalId: string, requestId: string) {
  const { t } = useTranslator("home");
  const appId = useAtomValue(selectedAppIdAtom);
  const chatId = useAtomValue(selectedChatIdAtom);
  const queryClient = useQueryClient();
  const requests = useUserInputRequestStore();
  const { streamMessage } = useChatStream();
  const request = useUserInputRequests().get(requestId);
  // An unknown request and a settled one are treated alike: there is nobody to answer.
  const isWaiting = request !== undefined && request.status !== "settled";
  const { edited, edit, forget } = useEditedPlan(proposalId, chatId);

  // Called inside the mutation functions, so its error rejects the mutation and is shown by
  // onError like a failure of the host.
  function proposal() {
    if (appId === null || chatId === null)
      throw new Error(t("tests.assertions.openChatProposalFirst"));
    return { appId, chatId, proposalId };
  }

  // A falsy result means that no turn was told. The function keeps the request id and waiting
  // state of the render in which the mutation began, even if the card loses them meanwhile.
  const respond = async (specPath: string | null, appliedCount: number) =>
    isWaiting && requests.respond(requestId, { kind: "test-assertions", specPath, appliedCount });

  // Each is one step: the host rewrites the card's tag meanwhile, which takes its request id away.
  const approve = useMutation({
    async mutationFn(items: AssertionProposalItem[]) {
      // Comes first, so that a rejection leaves the edited plan in place.
      const approval = await ipcClient.tests.applyTestAssertions({ ...proposal(), items });
      forget();
      const { specPath, appliedCount, warning } = approval;
      const { appFiles, tests, uncommittedFiles } = queryKeys;
      // Not awaited: the answer to the waiting turn shouldn't depend on the refetches.
      for (const queryKey of [appFiles.all, tests.all, uncommittedFiles.all])
        void queryClient.invalidateQueries({ queryKey });
      if (specPath) showSuccess(t("tests.assertions.generated2", { specPath }));
      // A warning beside a generated file is just a warning. Without a file it explains why there
      // is none, so it is shown as an error.
      if (warning) (specPath ? showWarning : showError)(warning);
      // When no turn waits any more, a new one runs the test.
      if (!(await respond(specPath || null, appliedCount)) && specPath)
        streamMessage({ chatId, prompt: runPrompt(specPath), requestedChatMode: "local-agent" });
      return approval;
    },
    onError: (error) => showError(error.message || t("tests.assertions.couldntGenerateTestFile")),
  });

  const close = useMutation({
    async mutationFn() {
      await ipcClient.tests.discardTestAssertions(proposal());
      forget();
      // The plan is already discarded at this point, so a missing listener is logged and the
      // closing still counts as a success.
      if (!(await respond(null, 0)))
        console.warn(`Discarded assertion plan ${proposalId}, but couldn't notify the parked turn`);
    },
    onError: (error) =>
      showError(t("tests.assertions.closeFailed", { error: errorMessage(error) })),
  });

  return { edited, edit, approve, close, isWaiting };
}
