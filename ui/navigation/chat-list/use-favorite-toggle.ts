/*
 * Toggles the favourite state of a chat and reports how that went: a success is announced and
 * briefly flagged for the star's animation, a failure shows a toast. The state itself comes in
 * with the chat and is not copied here.
 */
import { useState } from "react";
import type { ChatListItem } from "#bridge/contracts/chat.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useDebouncedValue } from "#ui/base/hooks/use-debounced-value.ts";
import { useToggleChatFavorite } from "../data/use-toggle-chat-favorite.ts";

/** As long as the star pops. */
const toggledMs = 240;

/** Makes a chat a favourite, or no longer one. `announce` tells screen readers. */
export function useFavoriteToggle(
  { id: chatId, appId, isFavorite }: ChatListItem,
  title: string,
  announce: (message: string) => void,
) {
  const { t } = useTranslator("chat");
  const { mutateAsync, isPending } = useToggleChatFavorite();
  // Counts successes instead of keeping a flag, so that another toggle is again a change.
  const [toggles, setToggles] = useState(0);
  // True while the delayed count lags behind: after the first success it is 0 against 1 until
  // `toggledMs` have passed.
  const isJustToggled = useDebouncedValue(toggles, toggledMs) !== toggles;

  const toggle = async () => {
    // The star and the menu entry share this function, so a second call during a change is
    // dropped.
    if (isPending) return;
    try {
      await mutateAsync({ chatId, appId, isFavorite: !isFavorite });
      // `isFavorite` is still the value from before the change, so true means that the chat has
      // just been removed.
      announce(t(isFavorite ? "chatRemovedFromFavorites" : "chatAddedToFavorites", { title }));
      setToggles((count) => count + 1);
    } catch (error) {
      showError(t("failedUpdateChatFavorite", { error: errorMessage(error) }));
    }
  };
  return { toggle: () => void toggle(), isToggling: isPending, isJustToggled };
}
