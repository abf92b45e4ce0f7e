/*
 * Carries out the changes that an answer proposes once the user approves them. The handler rules
 * out ask mode, loads the answer, leaves any preview of an earlier version, and only then applies
 * the answer's actions. Afterwards it refreshes the windows, updates the running app, and lets the
 * chat and its forks go on if all went well. An error reported by the applier is returned in the
 * result, while failed preconditions are thrown.
 */
import { eq } from "drizzle-orm";
import { proposalContracts } from "#bridge/contracts/proposal.ts";
import { workingTreeOf } from "#bridge/contracts/scopes.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { approvalFailed } from "#bridge/shared/models/turn-errors.ts";
import { chats, db } from "#host/core/database/index.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { showChangesOfTurn } from "#host/runner/servers/tell-running-app.ts";
import { processFullResponseActions } from "../applier/apply-response.ts";
import { resolveChatMode } from "../records/chat-mode.ts";
import { followInForks } from "../records/change-answers.ts";
import { answerNotFound, findAnswer } from "../records/find-answer.ts";
import type { ChatServices } from "../records/services.ts";
import { parseChatSummary } from "../response-tags/parsers.ts";
import { endWaitForDecision } from "../turns/dispatch.ts";

export function registerApproveProposal({ returnToBranch }: ChatServices): void {
  registerContractHandler(
    proposalContracts.approveProposal,
    async (_event, { chatId, messageId }) => {
      const chat = db
        .select({ appId: chats.appId, chatMode: chats.chatMode })
        .from(chats)
        .where(eq(chats.id, chatId))
        .get();
      // A missing chat does not fail here: the mode is resolved without a stored one, and the
      // steps below that need its app are skipped.
      const mode = resolveChatMode({
        storedChatMode: chat?.chatMode ?? null,
        settings: readSettings(),
      });
      if (mode === "ask") {
        throw new VelkrinStudioError(
          "Ask mode is not supported for proposal approval. Please switch to build mode.",
          ErrorKind.Precondition,
        );
      }
      const message = findAnswer(chatId, messageId);
      // An answer with empty content has nothing to apply and counts as not found.
      if (!message?.content) throw answerNotFound(chatId, messageId);
      const { content: answer, requestId } = message;

      // This must come before the files are written, or the changes would land in the previewed
      // version and belong to no branch.
      if (chat) await returnToBranch(chat.appId);
      const { updatedFiles, error, extraFiles, extraFilesError, warningMessages } =
        await processFullResponseActions(answer, chatId, {
          messageId,
          chatSummary: parseChatSummary(answer),
        }).finally(() => {
          // The user may be at another app by now, or look on from another window.
          if (chat) publishInvalidations([...workingTreeOf(chat), { family: "chat", chatId }]);
        });
      // One that has failed may have changed some.
      if (chat && (updatedFiles || error)) void showChangesOfTurn(chat.appId, requestId);
      const forks = followInForks(messageId);
      // After an error the chats keep waiting, so the decision stays open. On success the wait
      // ends in this chat and in each fork that followed the answer.
      if (error === undefined) for (const id of [chatId, ...forks]) endWaitForDecision(id);
      return {
        success: error === undefined,
        error: error && approvalFailed(messageId, error),
        extraFiles,
        extraFilesError,
        warningMessages,
      };
    },
  );
}
