import { useAtom } from "jotai";
import { withoutAppMentions } from "#bridge/shared/outside-text.ts";
import { useChatStream } from "#ui/shared/chat-stream/use-chat-stream.ts";
import { withMember, withoutMember } from "#ui/base/state/collections.ts";
import {
  answeringPlanCommentsAtom,
  type PlanAnnotation,
  planAnnotationsAtom,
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

// Not translated: the model reads it.
function buildCommentsPrompt(annotations: readonly PlanAnnotation[]): string {
  const blocks = annotations.map(
    ({ selectedText, comment }, index) =>
      `**Comment ${index + 1}:**\n> ${withoutAppMentions(selectedText)}\n\n${comment}`,
  );
  return [
    "I have the following comments on the plan:",
    blocks.join("\n\n---\n\n"),
    "Please update the plan based on these comments.",
  ].join("\n\n");
}
