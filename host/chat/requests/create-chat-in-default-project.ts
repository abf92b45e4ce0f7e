import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ensureDefaultChatProject } from "#host/apps/default-chat-project.ts";
import { createChatForApp } from "../records/create-chat.ts";
import type { ChatServices } from "../records/services.ts";

export function registerCreateChatInDefaultProject(services: ChatServices): void {
  registerContractHandler(chatContracts.createChatInDefaultProject, async () => {
    const { id: appId } = ensureDefaultChatProject();
    const chatId = await createChatForApp(services, { appId, initialChatMode: "local-agent" });
    return { chatId, appId };
  });
}
