/*
 * Takes one app out of the list of apps that a chat refers to. The handler makes sure that the
 * chat exists, then leaves the change to mutateChatContent, which runs it as its mutation.
 */
import { eq } from "drizzle-orm";
import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { chats, db } from "#host/core/database/index.ts";
import { chatNotFound, parseReferencedAppIds } from "../records/chat-record.ts";
import { mutateChatContent } from "../records/mutate-content.ts";

export function registerRemoveChatReferencedApp(): void {
  registerContractHandler(
    chatContracts.removeChatReferencedApp,
    async (_event, { chatId, appId }) => {
      // A function, so that the check and the mutation each run the query afresh.
      const stored = () =>
        db.select({ ids: chats.referencedAppIds }).from(chats).where(eq(chats.id, chatId)).get();
      if (!stored()) throw chatNotFound();
      await mutateChatContent({
        chatId,
        // An id that is not in the list leaves it unchanged, and duplicates of the id all go.
        mutation: () => {
          // Read again: the turn that was stopped may have added some.
          const referencedAppIds = parseReferencedAppIds(stored()?.ids).filter(
            (id) => id !== appId,
          );
          db.update(chats).set({ referencedAppIds }).where(eq(chats.id, chatId)).run();
        },
      });
    },
  );
}
