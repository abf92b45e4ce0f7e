/*
 * Plans are read from `planStateAtom`, and the host is asked for a saved one only when the atom
 * has none for the selected chat. An effect copies the answer into the atom; that makes
 * `hasPlanInMemory` true, which in turn disables the query.
 */
import { skipToken, useQuery } from "@tanstack/react-query";
import { useAtomValue, useSetAtom } from "jotai";
import { useEffect } from "react";
import { planContracts } from "#bridge/contracts/plan.ts";
import { createContractClient } from "#bridge/window/clients.ts";
import { queryKeys } from "../query-keys.ts";
import { withEntry } from "../state/collections.ts";
import { type ChatPlan, planStateAtom } from "../state/plans.ts";
import { selectedAppIdAtom, selectedChatIdAtom } from "../state/selection.ts";

const planClient = createContractClient(planContracts);

/**
 * Five minutes in milliseconds: within that time a cached answer, even one without a plan, is not
 * fetched again when the chat is reopened.
 */
const freshForMs = 300_000;

/** The plan that the window holds for a chat. */
export function usePlanForChat(chatId: number | null): ChatPlan | undefined {
  const { plansByChatId } = useAtomValue(planStateAtom);
  return chatId === null ? undefined : plansByChatId.get(chatId);
}

/** Loads the selected chat's plan into the window, unless it is there already. */
export function useSavedChatPlan({ enabled = true } = {}) {
  const appId = useAtomValue(selectedAppIdAtom);
  const chatId = useAtomValue(selectedChatIdAtom);
  const hasPlanInMemory = usePlanForChat(chatId) !== undefined;
  const setPlans = useSetAtom(planStateAtom);
  const { data: savedPlan, isLoading } = useQuery({
    queryKey: queryKeys.plans.forChat({ appId: appId ?? 0, chatId: chatId ?? 0 }),
    queryFn:
      appId === null || chatId === null
        ? skipToken
        : () => planClient.getPlanForChat({ appId, chatId }),
    enabled: enabled && !hasPlanInMemory,
    staleTime: freshForMs,
  });

  useEffect(() => {
    // A plan may have reached the atom while the host was answering; it wins over the saved one.
    if (!savedPlan || chatId === null || hasPlanInMemory) return;
    const { content, title, summary } = savedPlan;
    // A null summary is left out, so the plan has no such key at all.
    const plan = { content, title, ...(summary !== null && { summary }) };
    setPlans(({ plansByChatId }) => ({ plansByChatId: withEntry(plansByChatId, chatId, plan) }));
  }, [savedPlan, chatId, hasPlanInMemory, setPlans]);

  return { savedPlan, hasPlanInMemory, isLoading };
}
