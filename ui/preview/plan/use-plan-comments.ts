import { useAtom } from "jotai";
import { useState } from "react";
import { useChatStream } from "#ui/machines/chat-stream/use-chat-stream.ts";
import {
  type PlanAnnotation,
  planAnnotationsAtom,
  removeSentPlanAnnotations,
} from "#ui/base/state/plans.ts";

const none: readonly PlanAnnotation[] = [];

export function usePlanComments(chatId: number) {
  const [all, setAll] = useAtom(planAnnotationsAtom);
  const { streamMessage } = useChatStream();
  const [isSending, setSending] = useState(false);
  const annotations = all.get(chatId) ?? none;

  const onSend = () => {
    setSending(true);
    streamMessage({
      chatId,
      prompt: buildCommentsPrompt(annotations),
      onSettled({ success }) {
        if (success) setAll((latest) => removeSentPlanAnnotations(latest, chatId, annotations));
        setSending(false);
      },
    });
  };
  return { annotations, isSending, onSend };
}

// Not translated: the model reads it.
function buildCommentsPrompt(annotations: readonly PlanAnnotation[]): string {
  const blocks = annotations.map(
    ({ selectedText, comment }, index) =>
      `**Comment ${index + 1}:**\n> ${selectedText}\n\n${comment}`,
  );
  return [
    "I have the following comments on the plan:",
    blocks.join("\n\n---\n\n"),
    "Please update the plan based on these comments.",
  ].join("\n\n");
}
