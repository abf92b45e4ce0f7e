/*
 * Starts an agent chat that resolves conflicted files. The order is fixed: claim the resolution,
 * create the chat, bind the chat to the claim, open it, then submit the prompt. A failure before
 * the binding deletes the chat and gives up the claim, while a later one reports the chat as
 * finished. Each step of the protocol is an intent to the GitHub ops machine, and counts only if
 * the machine answers that it was applied.
 */
import { useMutation } from "@tanstack/react-query";
import { useRouter } from "@tanstack/react-router";
import { useStore } from "jotai";
import { errorMessage } from "#bridge/shared/errors.ts";
import {
  gitHubOpsActorKey,
  type GitHubOpsIntent,
  gitHubOpsWindowMachine,
} from "#bridge/shared/machines/github-ops.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useChatStreamManager } from "#ui/shared/chat-stream/provider.ts";
import { useRemoteMachineManager } from "#ui/machines/remote-machine-provider.ts";
import { useSelectChat } from "#ui/base/chat-tabs/select-chat.ts";
import { useCreateChat } from "#ui/base/data/use-create-chat.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

// Not translated: the model reads it.
function resolutionPrompt(files: readonly string[]): string {
  // The parts are separated by blank lines. For a.ts and b.ts the first says "files" and the
  // second has two bullets.
  return [
    `Please resolve the Git merge conflicts in the following ${files.length > 1 ? "files" : "file"}:`,
    files.map((file) => `- ${file}`).join("\n"),
    "For each listed file, resolve every Git conflict by editing the file in place. Preserve the intended behavior from both sides where compatible, and remove all conflict markers (<<<<<<<, =======, >>>>>>>). Do not only describe the resolution or paste the file contents into chat. Before finishing, verify that none of the listed files contain conflict markers.",
    "A file without markers was deleted on one side and changed on the other, or is no text. Delete or change it as its resolution requires. To keep it exactly as it is, run `git add` on it with `execute_command`.",
  ].join("\n\n");
}

const logFailure = (text: string) => (error: unknown) => console.error(text, error);

/** Hands conflicted files to the agent in a new chat. A claim keeps other windows from doing so too. */
export function useAiConflictResolution(appId: number) {
  const { t } = useTranslator("home");
  const machines = useRemoteMachineManager();
  const chatStreams = useChatStreamManager();
  const createChat = useCreateChat();
  const store = useStore();
  const router = useRouter();
  const { selectChatFrom } = useSelectChat();

  /** Holds the actor by itself, because opening the chat takes the panel off the screen. */
  async function isApplied(intent: GitHubOpsIntent): Promise<boolean> {
    const actor = machines.actor(gitHubOpsWindowMachine, gitHubOpsActorKey(appId));
    const lease = actor.retain();
    try {
      await lease.ready;
      // The await has to stay inside the try, or the lease would be released before the dispatch
      // had settled. A refusal comes back as false, but a failed connection or dispatch throws.
      return (await actor.dispatch(intent)).kind === "applied";
    } finally {
      lease.release();
    }
  }

  async function createResolutionChat(claimId: string): Promise<number> {
    // Declared outside the try so that the catch can tell whether there is a chat to delete.
    let chatId: number | undefined;
    try {
      const fromChatId = store.get(selectedChatIdAtom) ?? undefined;
      chatId = await createChat({ appId, initialChatMode: "local-agent", fromChatId });
      if (await isApplied({ type: "CONFLICT_RESOLUTION_STARTED", claimId, chatId })) return chatId;
      // Thrown inside the try on purpose: a refused binding then gets the same cleanup as a failed
      // call.
      throw new Error(t("integrations.github.failedStartConflictResolution"));
    } catch (error) {
      if (chatId)
        await ipcClient.chat
          .deleteChat(chatId)
          .catch(logFailure("Failed to delete unused conflict-resolution chat:"));
      // Both cleanup steps swallow and log their own failures, so a failed deletion doesn't stop
      // the claim from being released, and the caller gets the original error.
      await isApplied({ type: "CONFLICT_RESOLUTION_CANCELLED", claimId }).catch(
        logFailure("Failed to release conflict-resolution claim:"),
      );
      throw error;
    }
  }

  // The error handler belongs to the hook and not to the mutate call, so it still runs if the
  // component unmounts while the chat is being opened.
  const start = useMutation({
    async mutationFn(files: readonly string[]) {
      // Read before the first await, since the user may navigate while the chat is being created.
      const { href } = router.state.location;
      const claimId = `github-conflict-resolution:${crypto.randomUUID()}`;
      // A refused claim ends quietly, with no chat and no error toast.
      if (!(await isApplied({ type: "RESOLVE_WITH_AI_STARTED", claimId }))) return;
      const chatId = await createResolutionChat(claimId);
      // Also after a prompt that was never sent: every control stays disabled until this arrives.
      const finish = () =>
        void isApplied({ type: "CONFLICT_RESOLUTION_FINISHED", chatId }).catch(
          logFailure("Failed to report the conflict-resolution chat:"),
        );
      try {
        selectChatFrom(href, { chatId, appId });
        const prompt = resolutionPrompt(files);
        // A prompt that settles as queued hasn't run yet, so the chat isn't reported as finished
        // for it.
        chatStreams.submit({ chatId, prompt, onSettled: ({ queued }) => !queued && finish() });
      } catch (error) {
        finish();
        throw error;
      }
    },
    onError: (error) =>
      showError(errorMessage(error) || t("integrations.github.failedStartConflictResolution")),
  });
  return { resolveWithAI: start.mutate, isResolving: start.isPending };
}
