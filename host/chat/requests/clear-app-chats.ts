/*
 * Deletes the chats of an app one after another, from a list of ids read beforehand. If one
 * deletion fails the request fails too, and the chats deleted before it stay deleted.
 */
import { eq } from "drizzle-orm";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { chats, db } from "#host/core/database/index.ts";
import { deleteChat } from "../records/delete-chat.ts";

export function registerClearAppChats(): void {
  registerContractHandler(chatContracts.clearAppChats, async (_event, appId) => {
    const found = db.select({ id: chats.id }).from(chats).where(eq(chats.appId, appId)).all();
    for (const { id } of found) await deleteChat(id);
    return { deletedCount: found.length };
  });
}
