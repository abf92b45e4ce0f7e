import { useAtom } from "jotai";
import { withoutAppMentions } from "#bridge/shared/outside-text.ts";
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

const none: readonly PlanAnnotation[] = [];

export function usePlanComments(chatId: number) {
  const [all, setAll] = useAtom(planAnnotationsAtom);
  const { streamMessage } = useChatStream();
  const [answering, setAnswering] = useAtom(answeringPlanCommentsAtom);
  const annotations = all.get(chatId) ?? none;

  const onSend = () => {
    setAnswering((chats) => withMember(chats, chatId));
    streamMessage({
      chatId,
      prompt: buildCommentsPrompt(annotations),
      onSettled({ success, queued }) {
        // Once they wait in the queue, where the user can edit them, they would be sent twice.
        if (success || queued)
          setAll((latest) => removeSentPlanAnnotations(latest, chatId, annotations));
        setAnswering((chats) => withoutMember(chats, chatId));
      },
    });
  };
  return { annotations, isSending: answering.has(chatId), onSend };
}

/** Each line: after an empty one, the rest of the passage would read as the comment. */
const quote = (text: string): string => text.replaceAll(/^/gm, "> ");

const quoteComments = (annotations: readonly PlanAnnotation[]): string =>
  annotations
    .map(
      ({ selectedText, comment }, index) =>
        `**Comment ${index + 1}:**\n${quote(withoutAppMentions(selectedText))}\n\n${comment}`,
    )
    .join("\n\n---\n\n");

// Not translated: the model reads it.
const buildCommentsPrompt = (annotations: readonly PlanAnnotation[]): string =>
  [
    "I have the following comments on the plan:",
    quoteComments(annotations),
    "Please update the plan based on these comments.",
  ].join("\n\n");

/** Makes the comments that wait a part of the plan, which would else be carried out without them. */
export function putCommentsIntoPlan(store: WindowStateStore, chatId: number): void {
  const annotations = store.get(planAnnotationsAtom).get(chatId) ?? none;
  const plan = store.get(planStateAtom).plansByChatId.get(chatId);
  if (!plan || annotations.length === 0) return;
  // Not translated: the model reads it.
  const content = [
    plan.content,
    "## Comments",
    "Where they differ from the plan above, they hold.",
    quoteComments(annotations),
  ].join("\n\n");
  store.set(planStateAtom, ({ plansByChatId }) => ({
    plansByChatId: withEntry(plansByChatId, chatId, { ...plan, content }),
  }));
  store.set(planAnnotationsAtom, (all) => removeSentPlanAnnotations(all, chatId, annotations));
}
