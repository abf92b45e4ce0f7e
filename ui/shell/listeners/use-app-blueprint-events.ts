/*
 * Folds four kinds of host events into one atom, which holds the blueprint of each chat and three
 * sets of chat ids: approved, visuals ready and timed out. An update begins a new round, as it
 * stores the blueprint and clears all three marks of that chat; the other events then add to it.
 * The listeners last as long as the component that uses the hook.
 */
import { useStore } from "jotai";
import { useEffect } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { appBlueprintStateAtom } from "#ui/base/state/blueprints.ts";
import { withEntry, withMember, withoutMember } from "#ui/base/state/collections.ts";

/** Keeps the blueprint of each chat as the host has it. */
export function useAppBlueprintEvents(): void {
  const store = useStore();

  useEffect(() => {
    const { appBlueprint } = ipcClient.events;
    const ends = [
      appBlueprint.onUpdate(({ chatId, data }) =>
        store.set(appBlueprintStateAtom, (state) => ({
          plansByChatId: withEntry(state.plansByChatId, chatId, data),
          approvedChatIds: withoutMember(state.approvedChatIds, chatId),
          visualsReadyChatIds: withoutMember(state.visualsReadyChatIds, chatId),
          timedOutChatIds: withoutMember(state.timedOutChatIds, chatId),
        })),
      ),
      appBlueprint.onVisualsUpdate(({ chatId, visuals, complete }) =>
        store.set(appBlueprintStateAtom, (state) => {
          const { plansByChatId, visualsReadyChatIds } = state;
          const blueprint = plansByChatId.get(chatId);
          // Visuals may come before their blueprint. Spreading undefined adds nothing, so the list
          // is then dropped, while a complete one still marks the chat as ready.
          return {
            ...state,
            ...(blueprint && {
              plansByChatId: withEntry(plansByChatId, chatId, { ...blueprint, visuals }),
            }),
            ...(complete && { visualsReadyChatIds: withMember(visualsReadyChatIds, chatId) }),
          };
        }),
      ),
      appBlueprint.onApproved(({ chatId }) =>
        store.set(appBlueprintStateAtom, (state) => ({
          ...state,
          approvedChatIds: withMember(state.approvedChatIds, chatId),
        })),
      ),
      appBlueprint.onTimeout(({ chatId }) =>
        store.set(appBlueprintStateAtom, (state) => ({
          ...state,
          timedOutChatIds: withMember(state.timedOutChatIds, chatId),
        })),
      ),
    ];
    // Each subscription returned the function that ends it; one left out of the array would go on
    // after unmount.
    return () => {
      for (const end of ends) end();
    };
  }, [store]);
}
