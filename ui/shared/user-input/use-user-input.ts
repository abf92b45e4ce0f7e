/*
 * Derives what the interface shows about open user-input requests from the snapshot of one request
 * store: consents, questionnaires, integrations, and whether a chat's turn is held up. Nothing
 * here changes a request; the functions filter by an entry's status, its descriptor's kind and,
 * where it matters, the ids whose answers are under way. Hooks that build a new list, set or map
 * do so in useMemo, so the result keeps its identity until its sources change.
 */
import { useAtomValue, useStore } from "jotai";
import { useMemo } from "react";
import type { UserInputQuestion, UserInputRequest } from "#bridge/contracts/user-input.ts";
import { useStoreSelector, useStoreSnapshot } from "#ui/base/hooks/store-hooks.ts";
import {
  type DatabaseProvider,
  integrationProviderChoiceAtom,
} from "#ui/base/state/integrations.ts";
import type { UserInputRequests } from "./entries.ts";
import {
  getUserInputRequestStore,
  type UserInputRequestStore,
  type UserInputSnapshot,
} from "./request-store.ts";

/**
 * The lookup goes by the jotai store in context, so the Provider around a component decides which
 * request store it gets.
 */
export function useUserInputRequestStore(): UserInputRequestStore {
  return getUserInputRequestStore({ store: useStore() });
}

/**
 * Hands out the stored map itself, settled entries included, so callers have to filter by status.
 */
export function useUserInputRequests(): UserInputRequests {
  return useStoreSelector(useUserInputRequestStore(), ({ requests }) => requests);
}

export function useRespondingRequestIds(): ReadonlySet<string> {
  return useStoreSelector(useUserInputRequestStore(), (all) => all.respondingRequestIds);
}

/**
 * The contract's kind has to go before another is added: intersecting "agent" with "agent-consent"
 * would leave `never`.
 */
type Descriptor<Kind> = Omit<Extract<UserInputRequest, { kind: Kind }>, "kind">;

/**
 * `kind` tells the two apart, and the banner adds "-consent" to it when it answers.
 */
export type ChatConsentRequest =
  | ({ kind: "agent" } & Descriptor<"agent-consent">)
  | ({
      kind: "mcp";
      classifierReason?: string;
      classifierPending: boolean;
    } & Descriptor<"mcp-consent">);

/** A consent leaves the list as soon as it is answered, so that the next one shows at once. */
export function selectChatConsents(
  { requests, respondingRequestIds }: UserInputSnapshot,
  chatId: number | null,
): ChatConsentRequest[] {
  // An empty array drops an entry and an array of one keeps it, in the order of the map. With one
  // agent consent, one questionnaire and one MCP consent in the chat, the result is the agent's
  // and then the MCP's.
  return [...requests].flatMap(([id, entry]): ChatConsentRequest[] => {
    if (entry.status === "settled" || respondingRequestIds.has(id)) return [];
    const { descriptor, classifier, classifierReason } = entry;
    // With a null chatId, no request that belongs to a numbered chat gets through.
    if (descriptor.chatId !== chatId) return [];
    // `kind` comes after the spread, or the descriptor's own kind would overwrite it.
    if (descriptor.kind === "agent-consent") return [{ ...descriptor, kind: "agent" }];
    if (descriptor.kind !== "mcp-consent") return [];
    // A racing classifier marks the consent but does not remove it, whereas selectAsked leaves
    // such a request out.
    const classifierPending = classifier === "racing";
    return [{ ...descriptor, kind: "mcp", classifierReason, classifierPending }];
  });
}

export function useChatConsents(chatId: number | null): readonly ChatConsentRequest[] {
  const snapshot = useStoreSnapshot(useUserInputRequestStore());
  return useMemo(() => selectChatConsents(snapshot, chatId), [snapshot, chatId]);
}

/** The requests without whose answers the chat's turn does not go on. */
function selectAsked(
  { requests, respondingRequestIds }: UserInputSnapshot,
  chatId: number | null,
): UserInputRequest[] {
  return [...requests].flatMap(([id, entry]) => {
    // Stricter than the test in selectChatConsents: the status must be "awaiting", not merely
    // unsettled.
    if (entry.status !== "awaiting" || respondingRequestIds.has(id)) return [];
    const { descriptor, classifier } = entry;
    // An integration follows a turn, and a reviewer may still answer.
    const isAsked = descriptor.kind !== "integration" && classifier !== "racing";
    return isAsked && descriptor.chatId === chatId ? descriptor : [];
  });
}

/** The chat's turn goes on only once the user has answered. */
export function useIsWaitingForUser(chatId: number | null): boolean {
  return useStoreSelector(useUserInputRequestStore(), (all) => selectAsked(all, chatId).length > 0);
}

/** The calls in the chat's answer that wait for the user; undefined stands for those of sub-agents. */
export function useAskingCalls(chatId: number | null): ReadonlySet<string | undefined> {
  const snapshot = useStoreSnapshot(useUserInputRequestStore());
  // Requests without a toolCallId collapse into a single undefined, however many there are.
  return useMemo(
    () => new Set(selectAsked(snapshot, chatId).map(({ toolCallId }) => toolCallId)),
    [snapshot, chatId],
  );
}

export interface PendingQuestionnaire {
  chatId: number;
  requestId: string;
  questions: readonly UserInputQuestion[];
  /**
   * A questionnaire stays in the map while its answer is under way, unlike a consent, and this
   * flag tells the difference.
   */
  isResponding: boolean;
}

/** By chat id. */
export function usePendingQuestionnaires(): ReadonlyMap<number, PendingQuestionnaire> {
  const { requests, respondingRequestIds } = useStoreSnapshot(useUserInputRequestStore());
  return useMemo(() => {
    const byChat = new Map<number, PendingQuestionnaire>();
    for (const [requestId, { status, descriptor }] of requests) {
      if (status === "settled" || descriptor.kind !== "questionnaire") continue;
      const { chatId, questions } = descriptor;
      const isResponding = respondingRequestIds.has(requestId);
      // One place per chat: if two unsettled questionnaires share a chat, the later one in the
      // map's order replaces the earlier.
      byChat.set(chatId, { chatId, requestId, questions, isResponding });
    }
    return byChat;
  }, [requests, respondingRequestIds]);
}

export interface PendingIntegrationRequest {
  chatId: number;
  requestId: string;
  /** The user's choice, or else what the model asked for. */
  provider?: DatabaseProvider;
}

/** By chat id; only those that still wait for the user. */
export function usePendingIntegrationRequests(): ReadonlyMap<number, PendingIntegrationRequest> {
  const requests = useUserInputRequests();
  const choices = useAtomValue(integrationProviderChoiceAtom);
  return useMemo(() => {
    const byChat = new Map<number, PendingIntegrationRequest>();
    for (const [requestId, { status, descriptor }] of requests) {
      if (status !== "awaiting" || descriptor.kind !== "integration") continue;
      const { chatId, provider } = descriptor;
      // A choice is looked up by request, so it does not carry over to another request in the same
      // chat. As above, the last match for a chat wins.
      byChat.set(chatId, { chatId, requestId, provider: choices.get(requestId) ?? provider });
    }
    return byChat;
  }, [requests, choices]);
}
