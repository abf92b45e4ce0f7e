import { eq } from "drizzle-orm";
import { proposalContracts } from "#bridge/contracts/proposal.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { db, messages } from "#host/core/database/index.ts";
import { withApprovalLock } from "../applier/apply-response.ts";
import { answerNotFound, findAnswer } from "../records/find-answer.ts";

export function registerRejectProposal(): void {
  registerContractHandler(proposalContracts.rejectProposal, (_event, { chatId, messageId }) =>
    withApprovalLock(chatId, () => {
      const answer = findAnswer(chatId, messageId);
      if (!answer) throw answerNotFound(chatId, messageId);
      // Another window was faster. Marking it rejected would hide changes that are in the app.
      if (answer.approvalState === "approved") {
        throw new VelkrinStudioError(
          "These changes have already been applied.",
          ErrorKind.Conflict,
        );
      }
      db.update(messages)
        .set({ approvalState: "rejected" })
        .where(eq(messages.id, messageId))
        .run();
    }),
  );
}
