/*
 * Creates a chat for an app, given as a bare id or with options. When the chat belongs to a first
 * prompt, the creation is tracked under an operation id so that calling off the prompt can delete
 * the chat again.
 */
import { chatContracts } from "#bridge/contracts/chat.ts";
import { queryInvalidationBus } from "#bridge/host/invalidation-bus.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { firstPromptCreations } from "#host/apps/first-prompt-creations.ts";
import { createChatForApp } from "../records/create-chat.ts";
import { deleteChat } from "../records/delete-chat.ts";

export function registerCreateChat(): void {
  registerContractHandler(chatContracts.createChat, async ({ sender }, input) => {
    const request = typeof input === "number" ? { appId: input } : input;
    const { firstPromptCreationOperationId: operationId, ...chat } = request;
    if (operationId === undefined) return createChatForApp(chat);

    // Tracking starts before the chat is created, so the operation is known while creation is
    // still running.
    firstPromptCreations.track(operationId, sender);
    let chatId: number;
    try {
      chatId = await createChatForApp(chat);
    } catch (error) {
      // No chat came of it, so the operation is closed without a cleanup.
      firstPromptCreations.commit(operationId);
      throw error;
    }
    await firstPromptCreations.complete(operationId, async () => {
      await deleteChat(chatId);
      queryInvalidationBus.publish([{ family: "chats" }]);
    });
    return chatId;
  });
}
