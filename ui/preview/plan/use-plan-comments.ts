/*
 * Gives a chat's comments two ways out of the list: as a message to the model, or into the text of
 * the plan when it is accepted. Both take out only the comments that they have passed on.
 */
import { useAtom } from "jotai";
import { putCommentsIntoPlan, quotePlanComments } from "#bridge/shared/plan-comments.ts";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import type { WindowStateStore } from "#ui/base/state/store.ts";
import { withEntry, withMember, withoutMember } from "#ui/base/state/collections.ts";
import {
  answeringPlanCommentsAtom,
  type PlanAnnotation,
  planAnnotationsAtom,
  planStateAtom,
  removeSentPlanAnnotations,
} from "#ui/base/state/plans.ts";

/**
 * One shared array, since a new one in every render would rerun the effects that depend on the
 * list, such as the painting of marks.
 */
const none: readonly PlanAnnotation[] = [];

export function usePlanComments(chatId: number) {
  const [all, setAll] = useAtom(planAnnotationsAtom);
  const { streamMessage } = useChatStream();
  const [answering, setAnswering] = useAtom(answeringPlanCommentsAtom);
  const annotations = all.get(chatId) ?? none;

  const onSend = () => {
    // Set before the message goes out and kept in an atom, so the chat still counts as sending
    // after the panel was closed and opened.
    setAnswering((chats) => withMember(chats, chatId));
    streamMessage({
      chatId,
      prompt: buildCommentsPrompt(annotations),
      onSettled({ success, queued }) {
        // Once they wait in the queue, where the user can edit them, they would be sent twice.
        if (success || queued)
          setAll((latest) => removeSentPlanAnnotations(latest, chatId, annotations));
        // Runs after a failure too. The comments are then still listed and can be sent again.
        setAnswering((chats) => withoutMember(chats, chatId));
      },
    });
  };
  return { annotations, isSending: answering.has(chatId), onSend };
}

// Not translated: the model reads it.
const buildCommentsPrompt = (annotations: readonly PlanAnnotation[]): string =>
  [
    "I have the following comments on the plan:",
    quotePlanComments(annotations),
    "Please update the plan based on these comments.",
  ].join("\n\n");

/** To be called before the user accepts the plan. */
export function takeCommentsIntoPlan(store: WindowStateStore, chatId: number): void {
  // Read from the store and not from a render, so that a comment saved just before is included.
  const annotations = store.get(planAnnotationsAtom).get(chatId) ?? none;
  const plan = store.get(planStateAtom).plansByChatId.get(chatId);
  if (!plan || annotations.length === 0) return;
  const content = putCommentsIntoPlan(plan.content, annotations);
  store.set(planStateAtom, ({ plansByChatId }) => ({
    plansByChatId: withEntry(plansByChatId, chatId, { ...plan, content }),
  }));
  // Once they are part of the plan they must leave the list, or a retry after a failed hand-off
  // would append them a second time.
  store.set(planAnnotationsAtom, (all) => removeSentPlanAnnotations(all, chatId, annotations));
}
