/*
 * Gathers the registrations of the chat requests in one call, so that the host can set them all up
 * at once. Each registration connects its contracts to their handlers. The services are passed on
 * to the token count; the others called here take no arguments.
 */
import { createLogger } from "#host/base/logging.ts";
import type { ChatServices } from "../records/services.ts";
import { registerClassifyMode } from "./classify-mode.ts";
import { registerClearAppChats } from "./clear-app-chats.ts";
import { registerCountTokens } from "./count-tokens.ts";
import { registerCreateChatInDefaultProject } from "./create-chat-in-default-project.ts";
import { registerCreateChat } from "./create-chat.ts";
import { registerDeleteChat } from "./delete-chat.ts";
import { registerDeleteMessages } from "./delete-messages.ts";
import { registerGetChatMetadata } from "./get-chat-metadata.ts";
import { registerGetChat } from "./get-chat.ts";
import { registerGetChats } from "./get-chats.ts";
import { registerRemoveChatReferencedApp } from "./remove-chat-referenced-app.ts";
import { registerRunningTurnHandlers } from "./running-turn.ts";
import { registerSearchChats } from "./search-chats.ts";
import { registerSetChatFavorite } from "./set-chat-favorite.ts";
import { registerUpdateChat } from "./update-chat.ts";

/** Handles the requests that create, read, change and delete chats. */
export function registerChatHandlers(services: ChatServices): void {
  // A handler is reachable once its function has been called, so a new request in this folder
  // needs a call here or in another place of registration. Those for drafts, proposals and
  // security reviews are not in this list.
  registerCreateChat();
  registerCreateChatInDefaultProject();
  // This one call registers two contracts, for the whole chat and for its end.
  registerGetChat();
  registerGetChats();
  registerGetChatMetadata();
  registerUpdateChat();
  registerSetChatFavorite();
  registerRemoveChatReferencedApp();
  registerDeleteChat();
  registerClearAppChats();
  registerDeleteMessages();
  registerSearchChats();
  registerCountTokens(services);
  registerClassifyMode();
  registerRunningTurnHandlers();
  createLogger("chat_handlers").debug("Registered chat IPC handlers");
}
