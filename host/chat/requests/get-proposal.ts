/*
 * Finds out what to offer the user below a chat: the file changes of an answer that is still
 * undecided, or else a list of suggested next actions. It looks at the latest answers, picks the
 * one that matters, and builds the proposal from its content. The length of the chat and the size
 * of the codebase decide whether a new chat is suggested as well. A lock for each chat makes
 * requests for it run one after the other.
 */
import { and, desc, eq } from "drizzle-orm";
import { type ChatProposal, proposalContracts } from "#bridge/contracts/proposal.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { createLogger } from "#host/base/logging.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { estimateMessagesTokens, getModelContextWindow } from "#host/models/limits.ts";
import { parseChatContext } from "../codebase/chat-context.ts";
import { measureCodebase } from "../codebase/extract-codebase.ts";
import {
  actionsSuggestedBy,
  codeProposalOf,
  listDeletedFiles,
} from "../proposals/describe-answer.ts";
import { loadChatWithApp } from "../records/load-chat.ts";
import { waitsForDecision } from "../proposals/waiting-sql.ts";

const logger = createLogger("proposal_handlers");

/** Beyond these, answers get worse and dearer even where the model could take more. */
const comfortable = { messages: 10, contextTokens: 100_000, share: 0.8 };

type Answer = ReturnType<typeof latestAnswers>[number];

export function registerGetProposal(): void {
  registerContractHandler(proposalContracts.getProposal, (_event, { chatId }) =>
    withKeyedLock(`get-proposal:${chatId}`, async () => {
      try {
        const answers = latestAnswers(chatId);
        // The list runs from new to old, so findLast gives the oldest answer that waits, and the
        // slice holds the answers that are newer than it. If none waits, the newest answer is
        // used. With no answers at all the result is undefined, and the request returns null.
        const answer =
          answers.findLast((one, index) => waitsForDecision(one, answers.slice(0, index))) ??
          answers[0];
        return answer
          ? { proposal: await proposalFor(chatId, answer), chatId, messageId: answer.id }
          : null;
      } catch (error) {
        // A failure is logged and looks to the caller like a chat without a proposal.
        logger.error(`Error processing proposal for chatId ${chatId}:`, error);
        return null;
      }
    }),
  );
}

/** From the newest to the oldest. */
function latestAnswers(chatId: number) {
  return db
    .select({ id: messages.id, content: messages.content, approvalState: messages.approvalState })
    .from(messages)
    .where(and(eq(messages.chatId, chatId), eq(messages.role, "assistant")))
    .orderBy(desc(messages.createdAt), desc(messages.id))
    .limit(comfortable.messages)
    .all();
}

async function proposalFor(chatId: number, answer: Answer): Promise<ChatProposal> {
  // Once an answer is approved or rejected its changes are not offered again, and it gets actions
  // instead.
  const changes = answer.approvalState ? undefined : codeProposalOf(answer.content);
  if (changes) {
    const { app } = loadChatWithApp(chatId);
    return listDeletedFiles(resolveAppDirectory(app), changes);
  }
  const actions = actionsSuggestedBy(answer.content);
  if (await isLong(chatId)) actions.push({ id: "summarize-in-new-chat" });
  // The keep-going action comes last and is there even when nothing else is suggested.
  return { type: "action-proposal", actions: [...actions, { id: "keep-going" }] };
}

/**
 * At most eleven messages are read: that is enough to know that there are more than ten, and
 * otherwise it is all of them.
 */
async function isLong(chatId: number): Promise<boolean> {
  const chat = db.query.chats
    .findFirst({
      where: eq(chats.id, chatId),
      with: {
        app: true,
        messages: { columns: { content: true }, limit: comfortable.messages + 1 },
      },
    })
    .sync();
  if (!chat) return false;
  // This comes before the codebase is measured, so a chat with many messages is spared that work.
  if (chat.messages.length > comfortable.messages) return true;

  const { app } = chat;
  const codebase =
    app.type === "chat"
      ? 0
      : await measureCodebase(resolveAppDirectory(app), parseChatContext(app.chatContext));
  const contextWindow = await getModelContextWindow(
    chat.modelSelection ?? readSettings().selectedModel,
  );
  // A model with a window of 200,000 tokens is held to 100,000, so the limit is 80,000. With a
  // window of 32,000 it is 25,600. Messages and codebase count together.
  const limit = Math.min(contextWindow, comfortable.contextTokens);
  return estimateMessagesTokens(chat.messages) + codebase > comfortable.share * limit;
}
