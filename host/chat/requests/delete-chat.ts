import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { deleteChat } from "../records/delete-chat.ts";
import type { ChatServices } from "../records/services.ts";

export function registerDeleteChat(services: ChatServices): void {
  registerContractHandler(chatContracts.deleteChat, ({ sender }, chatId) =>
    deleteChat(services, chatId, sender),
  );
}
