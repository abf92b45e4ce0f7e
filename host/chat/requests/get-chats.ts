/*
 * Lists the metadata of chats, newest first, for one app or for all.
 */
import { desc, eq } from "drizzle-orm";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { chats, db } from "#host/core/database/index.ts";
import { chatMetadataColumns, toChatMetadata } from "../records/chat-record.ts";

export function registerGetChats(): void {
  // An undefined condition leaves the query without a filter. Chats of the same time are ordered
  // by id, which keeps the list stable.
  registerContractHandler(chatContracts.getChats, (_event, appId) =>
    db
      .select(chatMetadataColumns)
      .from(chats)
      .where(appId === undefined ? undefined : eq(chats.appId, appId))
      .orderBy(desc(chats.createdAt), desc(chats.id))
      .all()
      .map((chat) => ({ ...toChatMetadata(chat), totalTokens: 0 })),
  );
}
