/*
 * Renders a button with the number of plan comments, which opens a popover with one
 * PlanCommentCard for each and a send button below. It keeps no state of its own: the list and the
 * sending flag come from the owner, while edits and deletions made in a card go to the shared
 * atom.
 */
import { MessageSquare, Send } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { Popover } from "#ui/kit/popover.tsx";
import type { PlanAnnotation } from "#ui/base/state/plans.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { PlanCommentCard } from "./comment-card.tsx";

interface PlanCommentsButtonProps {
  annotations: readonly PlanAnnotation[];
  /**
   * Marks the send button as busy, and swaps its icon and label.
   */
  isSending: boolean;
  onSend(): void;
}

/** Lists all comments on the plan, and sends them to the model. */
export function PlanCommentsButton({ annotations, isSending, onSend }: PlanCommentsButtonProps) {
  const { t } = useTranslator("home");
  // Removes the popover along with its button, so deleting the last comment in the list also
  // closes the list.
  if (annotations.length === 0) return null;
  return (
    <Popover
      align="end"
      title={t("preview.planPanel.comments", { count: annotations.length })}
      className="max-h-[min(400px,var(--available-height))] w-[320px] gap-2"
      trigger={
        <Button
          aria-label={t("preview.planPanel.viewComments", { count: annotations.length })}
          className="absolute top-3 right-4 z-1 tabular-nums shadow-menu"
        >
          <MessageSquare />
          {annotations.length}
        </Button>
      }
    >
      <ul className="-mx-3 min-h-0 overflow-y-auto border-t">
        {annotations.map((annotation) => (
          <li key={annotation.id} className="border-b px-3 py-2">
            <PlanCommentCard annotation={annotation} />
          </li>
        ))}
      </ul>
      <Button variant="ink" busy={isSending} className="mt-1" onClick={onSend}>
        {!isSending && <Send />}
        {isSending ? t("preview.planPanel.sending") : t("preview.planPanel.sendComments")}
      </Button>
    </Popover>
  );
}
