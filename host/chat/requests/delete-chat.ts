/*
 * Connects the window's request to the shared deletion, whose result or error becomes the reply.
 */
import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { deleteChat } from "../records/delete-chat.ts";

export function registerDeleteChat(): void {
  registerContractHandler(chatContracts.deleteChat, (_event, chatId) => deleteChat(chatId));
}
