import { keepPreviousData, skipToken, useQuery } from "@tanstack/react-query";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { useDebouncedValue } from "#ui/base/hooks/use-debounced-value.ts";
import { queryKeys } from "#ui/base/query-keys.ts";

/** A count reads the whole codebase, so it waits until the typing pauses. */
const quietMs = 1000;

/** Estimates how much of the model's context the next turn of a chat takes. */
export function useTokenCount(chatId: number | null, text = "") {
  const input = useDebouncedValue(text, quietMs);
  const { data, error } = useQuery({
    queryKey: queryKeys.tokenCount.forChat({ chatId: chatId ?? 0, input }),
    queryFn: chatId === null ? skipToken : () => ipcClient.chat.countTokens({ chatId, input }),
    placeholderData: keepPreviousData,
  });
  return { result: data ?? null, error };
}
