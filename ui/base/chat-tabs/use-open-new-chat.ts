import type { chatContracts } from "#bridge/contracts/chat.ts";
import type { ContractInput } from "#bridge/shared/contract.ts";
import { useCreateChat } from "../data/use-create-chat.ts";
import { useSelectChat } from "./select-chat.ts";

type NewChat = Exclude<ContractInput<typeof chatContracts.createChat>, number>;

/**
 * Returns a function that creates a chat, which waits for a commit or a restore of its app, and then
 * opens it where the user still waits for it. Resolves to its id.
 */
export function useOpenNewChat() {
  const createChat = useCreateChat();
  const { selectNewChat } = useSelectChat();
  return (chat: NewChat): Promise<number> =>
    selectNewChat(async () => ({ chatId: await createChat(chat), appId: chat.appId }));
}
