import { and, desc, eq, like } from "drizzle-orm";
import { securityContracts } from "#bridge/contracts/security.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { chats, db, messages } from "#host/core/database/index.ts";
import { parseSecurityFindings, securityFindingsFingerprint } from "../security/findings.ts";
import { fixChatsOf } from "../security/fix-chats.ts";

export function registerGetLatestSecurityReview(): void {
  registerContractHandler(securityContracts.getLatestSecurityReview, (_event, appId) => {
    if (!appId) throw new VelkrinStudioError("App ID is required", ErrorKind.Validation);
    const review = db
      .select({ chatId: messages.chatId, content: messages.content, createdAt: messages.createdAt })
      .from(messages)
      .innerJoin(chats, eq(chats.id, messages.chatId))
      .where(
        and(
          eq(chats.appId, appId),
          eq(messages.role, "assistant"),
          like(messages.content, "%<velkrin-studio-security-finding%"),
        ),
      )
      .orderBy(desc(messages.createdAt), desc(messages.id))
      .limit(1)
      .get();
    const findings = parseSecurityFindings(review?.content ?? "");
    if (!review || findings.length === 0) {
      throw new VelkrinStudioError("No security review found for this app", ErrorKind.NotFound);
    }

    const fixChats = fixChatsOf(appId, review.chatId);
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
