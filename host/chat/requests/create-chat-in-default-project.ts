/*
 * Opens an agent-mode chat in the default project, which is ensured first. The reply holds the
 * app's id too, because the caller did not name an app.
 */
import { chatContracts } from "#bridge/contracts/chat.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { ensureDefaultChatProject } from "#host/apps/default-chat-project.ts";
import { createChatForApp } from "../records/create-chat.ts";

export function registerCreateChatInDefaultProject(): void {
  registerContractHandler(chatContracts.createChatInDefaultProject, async () => {
    const { id: appId } = ensureDefaultChatProject();
    const chatId = await createChatForApp({ appId, initialChatMode: "local-agent" });
    return { chatId, appId };
  });
}
