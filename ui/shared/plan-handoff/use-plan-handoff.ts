/*
 * Connects React components to the plan handoff manager: they can watch how far a chat's plan has
 * come, calculate a plan's hash, and accept a plan. Progress comes from the manager through
 * `useSyncExternalStore`, while accepting reads the plan and the new-chat choice from the jotai
 * store and passes them on together with the hash.
 */
import { useStore } from "jotai";
import { useCallback, useEffect, useState, useSyncExternalStore } from "react";
import { hashPlan, type PlanHandoffSnapshot } from "#bridge/shared/machines/plan-handoff.ts";
import { usePlanHandoffManager } from "./manager.ts";
import { type ChatPlan, planAcceptInNewChatAtom, planStateAtom } from "#ui/base/state/plans.ts";

type HandoffProgress = Pick<PlanHandoffSnapshot, "phase" | "failure" | "planHash">;
/**
 * One shared object, because `useSyncExternalStore` compares snapshots by identity: a new object
 * at each call would make it render without end.
 */
const idle: HandoffProgress = { phase: "idle", failure: null, planHash: null };

/** How far a chat's accepted plan has come. */
export function usePlanHandoffSnapshot(chatId: number | null): HandoffProgress {
  const manager = usePlanHandoffManager();
  // React subscribes anew whenever this function changes, so it is kept for as long as manager and
  // chat stay the same.
  const subscribe = useCallback(
    (listener: () => void) => (chatId === null ? () => {} : manager.subscribeKey(chatId, listener)),
    [manager, chatId],
  );
  return useSyncExternalStore(subscribe, () =>
    chatId === null ? idle : manager.getSnapshot(chatId),
  );
}

/** Undefined for the moment that it takes to calculate it. */
export function usePlanHash(plan: ChatPlan): string | undefined {
  const [known, setKnown] = useState<{ plan: ChatPlan; hash: string }>();
  useEffect(() => {
    let isCurrent = true;
    // A hash that arrives after the plan has changed or the component has gone is dropped.
    void hashPlan(plan).then((hash) => isCurrent && setKnown({ plan, hash }));
    return () => {
      isCurrent = false;
    };
  }, [plan]);
  // In the first render with another plan, `known` still belongs to the former one. Comparing the
  // plans keeps its hash from being returned for the new one.
  return known?.plan === plan ? known.hash : undefined;
}

/**
 * Any phase not listed counts as busy, so a newly added final phase must be entered here.
 */
export const isPlanHandoffBusy = ({ phase }: Pick<HandoffProgress, "phase">): boolean =>
  !["idle", "started", "failed", "cancelled"].includes(phase);

/** `acceptPlan` hands the chat's plan to the host, which starts the turn that carries it out. */
export function useAcceptPlan() {
  const store = useStore();
  const manager = usePlanHandoffManager();
  const acceptPlan = useCallback(
    async ({ chatId, appId }: { chatId: number; appId: number }): Promise<void> => {
      // Read at the call and not while rendering, so `acceptPlan` stays the same function when
      // plans change.
      const plan = store.get(planStateAtom).plansByChatId.get(chatId);
      // Not translated: a fault of the program.
      if (!plan) throw new Error("Failed to accept plan: missing immutable plan data");
      await manager.accept({
        sourceChatId: chatId,
        appId,
        acceptInNewChat: store.get(planAcceptInNewChatAtom).get(chatId) ?? false,
        plan,
        planHash: await hashPlan(plan),
      });
    },
    [store, manager],
  );
  return { acceptPlan };
}
