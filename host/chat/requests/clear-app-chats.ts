import { eq } from "drizzle-orm";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { chats, db } from "#host/core/database/index.ts";
import { deleteChat } from "../records/delete-chat.ts";
import type { ChatServices } from "../records/services.ts";

export function registerClearAppChats(services: ChatServices): void {
  registerContractHandler(chatContracts.clearAppChats, async ({ sender }, appId) => {
    const found = db.select({ id: chats.id }).from(chats).where(eq(chats.appId, appId)).all();
    for (const { id } of found) await deleteChat(services, id, sender);
    return { deletedCount: found.length };
  });
}
