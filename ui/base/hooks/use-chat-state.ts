import { useState } from "react";

/**
 * As `useState`, in a view that stays when the chat changes: every visit to a chat begins with the
 * first value, and a setter of an earlier visit does nothing.
 */
export function useChatState<Value>(chatId: number | null, first: Value) {
  const [last, setLast] = useState({ chatId, visit: 0, value: first });
  const state = last.chatId === chatId ? last : { chatId, visit: last.visit + 1, value: first };
  if (state !== last) setLast(state);
  const setValue = (value: Value) =>
    setLast((current) => (current.visit === state.visit ? { ...current, value } : current));
  return [state.value, setValue] as const;
}
