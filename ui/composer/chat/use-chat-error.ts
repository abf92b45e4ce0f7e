import { useAtom } from "jotai";
import { useChatStreamState } from "#ui/shared/chat-stream/state-hooks.ts";
import { closedErrorsAtom } from "#ui/base/state/chats.ts";
import { withEntry } from "#ui/base/state/collections.ts";

/** Once closed, an error stays so also when the user comes back to the chat. */
export function useChatError(chatId: number) {
  const state = useChatStreamState(chatId);
  const [closedErrors, setClosedErrors] = useAtom(closedErrorsAtom);
  const error = state?.error ?? null;
  // The next turn may fail with the same words.
  const name = `${state?.lastCompletion?.intentId}: ${error}`;
  return {
    error: closedErrors.get(chatId) === name ? null : error,
    closeError: () => setClosedErrors((all) => withEntry(all, chatId, name)),
  };
}
