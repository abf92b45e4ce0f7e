/*
 * Answers with the findings of the newest security review of an app, and with the chat in which
 * each finding is being fixed, if there is one. The database narrows the answers of the app down
 * to possible reviews, and the code then takes the newest that either holds findings or is a
 * finished answer without any. An app without such an answer gets a not-found error, which differs
 * from a review with an empty list.
 */
import { and, desc, eq, like, or, sql } from "drizzle-orm";
import { securityContracts } from "#bridge/contracts/security.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { endsWithCancellationMarker } from "#bridge/shared/chat-turns/cancellation.ts";
import { readInterruption } from "#bridge/shared/chat-turns/interruption.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { stripModelMarkup } from "#bridge/shared/response-tags/strip-markup.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import {
  parseSecurityFindings,
  securityFindingsFingerprint,
  securityReviewCommand,
} from "../security/findings.ts";
import { fixChatsOf } from "../security/fix-chats.ts";
import { streamsOfChat } from "../turns/running-streams.ts";

/**
 * Both tags stop before their closing bracket, so that tags with attributes are found as well.
 */
const findingTag = "<velkrin-studio-security-finding";
const pauseTag = "<velkrin-studio-step-limit";

export function registerGetLatestSecurityReview(): void {
  registerContractHandler(securityContracts.getLatestSecurityReview, (_event, appId) => {
    if (!appId) throw new VelkrinStudioError("App ID is required", ErrorKind.Validation);
    const review = findLatestReview(appId);
    const findings = parseSecurityFindings(review?.content ?? "");
    // What stands in the answer as a finding but cannot be read does not make the app safe.
    if (!review || (findings.length === 0 && review.content.includes(findingTag)))
      throw new VelkrinStudioError("No security review found for this app", ErrorKind.NotFound);

    const fixChats = fixChatsOf(appId, review.chatId);
    // Each finding is looked up by itself. A chat that was opened for several findings at once is
    // stored under their joint fingerprint.
    return {
      findings: findings.map((finding) => ({
        ...finding,
        fixChatId: fixChats.get(securityFindingsFingerprint([finding])),
      })),
      timestamp: review.createdAt.toISOString(),
      chatId: review.chatId,
    };
  });
}

/** The newest answer in the app that holds findings, or that has ended a review without any. */
function findLatestReview(appId: number) {
  // The user message that comes directly before the answer in the same chat. Without one this is
  // null, the comparison fails, and just a finding tag can make the answer count.
  const prompt = sql`(select prompt.content from ${messages} prompt where prompt.chat_id = ${messages.chatId} and prompt.role = 'user' and prompt.id < ${messages.id} order by prompt.id desc limit 1)`;
  // The rows come newest first and the first fitting one wins. If the newest review was stopped
  // before it found anything, the one before it is used.
  return db
    .select({ chatId: messages.chatId, content: messages.content, createdAt: messages.createdAt })
    .from(messages)
    .innerJoin(chats, eq(chats.id, messages.chatId))
    .where(
      and(
        eq(chats.appId, appId),
        eq(messages.role, "assistant"),
        or(
          like(messages.content, `%${findingTag}%`),
          sql`${prompt} like ${`${securityReviewCommand}%`}`,
        ),
      ),
    )
    .orderBy(desc(messages.createdAt), desc(messages.id))
    .all()
    .find(({ chatId, content }) => content.includes(findingTag) || isWholeAnswer(chatId, content));
}

/** One that is still written, failed, was refused, stopped or paused has found nothing out. */
function isWholeAnswer(chatId: number, content: string): boolean {
  // An answer without findings counts as a clear result, so whatever may have cut it short must
  // rule it out, also a stream that still runs in its chat.
  return (
    stripModelMarkup(content) !== "" &&
    !content.includes(pauseTag) &&
    !endsWithCancellationMarker(content) &&
    readInterruption(content) === undefined &&
    streamsOfChat(chatId).length === 0
  );
}
