/*
 * Rejects an answer of the model and takes back what a failed approval of it may have left in the
 * app. The answer is read under the approval lock of the chat, so an approval cannot change its
 * state between the check and the mark. Files are restored first, then the answer is marked, then
 * a warning about SQL that has already run is added, and last the wait for the decision ends.
 */
import { eq } from "drizzle-orm";
import { proposalContracts } from "#bridge/contracts/proposal.ts";
import { workingTreeOf } from "#bridge/contracts/scopes.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { formatResponseTag } from "#bridge/shared/response-tags/format.ts";
import { readAttempts } from "#host/apps/changes/record.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { tellRunningApp } from "#host/runner/servers/tell-running-app.ts";
import { appendToMessage, withApprovalLock } from "../applier/apply-response.ts";
import { takeBackRejected } from "../applier/take-back-attempt.ts";
import { answerNotFound, findAnswer } from "../records/find-answer.ts";
import type { ChatServices } from "../records/services.ts";
import { parseExecuteSqlTags } from "../response-tags/parsers.ts";
import { endWaitForDecision } from "../turns/dispatch.ts";

export function registerRejectProposal({ returnToBranch }: ChatServices): void {
  registerContractHandler(proposalContracts.rejectProposal, (_event, { chatId, messageId }) =>
    withApprovalLock(chatId, async () => {
      const answer = findAnswer(chatId, messageId);
      if (!answer) throw answerNotFound(chatId, messageId);
      // Another window was faster. Marking it rejected would hide changes that are in the app.
      if (answer.approvalState === "approved") {
        throw new VelkrinStudioError(
          "These changes have already been applied.",
          ErrorKind.Conflict,
        );
      }
      const { content: response, requestId } = answer;
      const chat = db.select({ appId: chats.appId }).from(chats).where(eq(chats.id, chatId)).get();
      // Without a recorded attempt no approval has touched the files, and the app is left alone.
      if (chat && requestId && (await readAttempts(requestId))?.length) {
        // The order matters: the app is brought back to its branch before the files of the attempt
        // are taken back, and windows and the running app hear of it after that.
        await returnToBranch(chat.appId);
        await takeBackRejected({ app: { id: chat.appId }, requestId, response });
        publishInvalidations(workingTreeOf(chat));
        tellRunningApp({ appId: chat.appId, fullSync: true });
      }
      // If taking the files back throws, this is not reached, and the answer stays undecided so
      // that it can be rejected again.
      db.update(messages)
        .set({ approvalState: "rejected" })
        .where(eq(messages.id, messageId))
        .run();
      // An approval has failed after it. The files go back, and no database does by itself.
      if (answer.executedSql?.length && answer.sqlRun) {
        const tags = parseExecuteSqlTags(response);
        // The stored numbers are positions among the SQL tags of the answer: with [0, 2] the first
        // and the third statement have run, and the second is not listed in the warning.
        const executed = answer.executedSql.map((index) => tags[index]?.content);
        appendToMessage(
          messageId,
          formatResponseTag(
            "output",
            { type: "warning", message: "SQL of this answer had run before it was rejected" },
            `The database keeps what it has changed. Where that can be taken back, undo the answer.\n${executed.join(";\n")}`,
          ),
        );
      }
      // The chat may go on from here, so this comes after the mark and the warning are stored. An
      // error further up leaves it waiting.
      endWaitForDecision(chatId);
    }),
  );
}
