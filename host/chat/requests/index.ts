import { createLogger } from "#host/base/logging.ts";
import type { ChatServices } from "../records/services.ts";
import { registerClearAppChats } from "./clear-app-chats.ts";
import { registerCreateChatInDefaultProject } from "./create-chat-in-default-project.ts";
import { registerCreateChat } from "./create-chat.ts";
import { registerDeleteChat } from "./delete-chat.ts";
import { registerDeleteMessages } from "./delete-messages.ts";
import { registerGetChatMetadata } from "./get-chat-metadata.ts";
import { registerGetChat } from "./get-chat.ts";
import { registerGetChats } from "./get-chats.ts";
import { registerRemoveChatReferencedApp } from "./remove-chat-referenced-app.ts";
import { registerSearchChats } from "./search-chats.ts";
import { registerSetChatFavorite } from "./set-chat-favorite.ts";
import { registerUpdateChat } from "./update-chat.ts";

/** Handles the requests that create, read, change and delete chats. */
export function registerChatHandlers(services: ChatServices): void {
  registerCreateChat(services);
  registerCreateChatInDefaultProject(services);
  registerGetChat();
  registerGetChats();
  registerGetChatMetadata();
  registerUpdateChat();
  registerSetChatFavorite();
  registerRemoveChatReferencedApp(services);
  registerDeleteChat(services);
  registerClearAppChats(services);
  registerDeleteMessages(services);
  registerSearchChats();
  createLogger("chat_handlers").debug("Registered chat IPC handlers");
}
