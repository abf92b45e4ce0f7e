/*
 * Opens the chat in which findings of a security review are fixed, or returns the one that was
 * opened for them before. The findings are reduced to a fingerprint, and a row in securityFixChats
 * links review, fingerprint and chat. A lock for each review chat covers everything from the
 * lookup to the insertion of that row, so a second request waits and then finds it.
 */
import { eq } from "drizzle-orm";
import { type SecurityFinding, securityContracts } from "#bridge/contracts/security.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import type { ChatMode } from "#bridge/shared/settings-record.ts";
import { type ChatRow, chats, db, securityFixChats } from "#host/core/database/index.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { resolveChatMode } from "../records/chat-mode.ts";
import { createChatForApp } from "../records/create-chat.ts";
import { securityFindingsFingerprint } from "../security/findings.ts";
import { fixChatsOf } from "../security/fix-chats.ts";

/** Equal findings always lead to one chat, also when two requests come at once. */
export function registerGetOrCreateSecurityFixChat(): void {
  registerContractHandler(
    securityContracts.getOrCreateSecurityFixChat,
    (_event, { appId, reviewChatId, findings }) =>
      withKeyedLock(`security-fix-chat:${reviewChatId}`, async () => {
        // The review is checked first, so that a wrong id creates no chat.
        const review = loadReviewOfApp(appId, reviewChatId);
        const findingKey = securityFindingsFingerprint(findings);
        const existing = fixChatsOf(appId, reviewChatId).get(findingKey);
        if (existing !== undefined) return { chatId: existing, created: false };

        const fixChatId = await createChatForApp({
          appId,
          title: titleFor(findings),
          initialChatMode: modeForFixes(review),
          fromChatId: reviewChatId,
        });
        // From here the new chat exists without its link. The second check and the insertion run
        // without an await between them, so no other request of this process gets in between.
        try {
          // The review may have been deleted while the chat was created.
          loadReviewOfApp(appId, reviewChatId);
          db.insert(securityFixChats).values({ appId, reviewChatId, findingKey, fixChatId }).run();
        } catch (error) {
          // Without its link the chat would not be found again, and the next try would create
          // another one.
          db.delete(chats).where(eq(chats.id, fixChatId)).run();
          throw error;
        }
        return { chatId: fixChatId, created: true };
      }),
  );
}

/** The mode of the review, in which the user works: build mode makes a version of each fix. */
function modeForFixes({ chatMode }: Pick<ChatRow, "chatMode">): ChatMode {
  // The stored mode alone may not settle the mode, so the settings take part. Whatever is not
  // build becomes local-agent, also a mode for questions.
  const mode = resolveChatMode({ storedChatMode: chatMode, settings: readSettings() });
  return mode === "build" ? mode : "local-agent";
}

function loadReviewOfApp(appId: number, reviewChatId: number): Pick<ChatRow, "chatMode"> {
  const review = db
    .select({ appId: chats.appId, chatMode: chats.chatMode })
    .from(chats)
    .where(eq(chats.id, reviewChatId))
    .get();
  // One comparison covers both a missing chat, where the left side is undefined, and a chat of
  // another app.
  if (review?.appId !== appId) {
    throw new VelkrinStudioError("Security review chat not found for this app", ErrorKind.NotFound);
  }
  return review;
}

/**
 * One finding gives its own title, as in "Fix: Open redirect"; three give "Fix 3 security issues".
 */
function titleFor(findings: SecurityFinding[]): string {
  return findings.length === 1
    ? `Fix: ${findings[0]?.title}`
    : `Fix ${findings.length} security issues`;
}
