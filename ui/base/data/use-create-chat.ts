import { useMutation, useQueryClient } from "@tanstack/react-query";
import type { chatContracts } from "#bridge/contracts/chat.ts";
import type { ContractInput } from "#bridge/shared/contract.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { everyChatList } from "./chat-cache.ts";

/** Returns a function that creates a chat and resolves to its id once the lists hold it. */
export function useCreateChat() {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (input: ContractInput<typeof chatContracts.createChat>) =>
      ipcClient.chat.createChat(input),
    onSuccess: () => queryClient.invalidateQueries(everyChatList),
  }).mutateAsync;
}
