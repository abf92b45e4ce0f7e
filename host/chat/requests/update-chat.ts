/*
 * Writes the given fields of a chat, at once or, when a model is among them, under the turn lock.
 */
import { eq } from "drizzle-orm";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { chats, db } from "#host/core/database/index.ts";
import { withChatTurnLock } from "../records/turn-lock.ts";

export function registerUpdateChat(): void {
  registerContractHandler(chatContracts.updateChat, async (_event, { chatId, ...changes }) => {
    // Drizzle throws on an update without values and drops undefined ones. A null passes, since it
    // clears a field.
    if (Object.values(changes).every((value) => value === undefined)) return;
    const update = () => void db.update(chats).set(changes).where(eq(chats.id, chatId)).run();
    // A turn that begins keeps the model that it finds.
    if (changes.modelSelection) await withChatTurnLock(chatId, update);
    else update();
  });
}
