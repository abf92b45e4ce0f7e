import { useStore } from "jotai";
import { useEffect, useEffectEvent } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { chatMessagesAtom } from "#ui/base/state/chats.ts";

const browserWords =
  /Tessorin|search_google|go_to_url|read_page|click_element|input_text|run_recipe/;
/** A word may begin in one streamed piece and end in the next. */
const overlap = 16;

/** Calls back when the agent starts to drive the browser, and once for each message that says so. */
export function useOnBrowserUse(chatId: number | null, callback: () => void): void {
  const store = useStore();
  const onUse = useEffectEvent(callback);

  useEffect(
    () =>
      ipcClient.events.browser.onAutomation(({ phase }) => {
        if (phase === "started") onUse();
      }),
    [],
  );

  useEffect(() => {
    if (chatId === null) return undefined;
    /** By message id: how much of the text has been searched. */
    const searched = new Map<number, number>();
    const search = () => {
      for (const { id, content } of store.get(chatMessagesAtom).get(chatId) ?? []) {
        const from = searched.get(id) ?? 0;
        if (from >= content.length) continue;
        const isFound = browserWords.test(content.slice(Math.max(0, from - overlap)));
        searched.set(id, isFound ? Infinity : content.length);
        if (isFound) onUse();
      }
    };
    search();
    return store.sub(chatMessagesAtom, search);
  }, [store, chatId]);
}
