/*
 * Lets the user comment on a passage selected in the plan: first a floating button beside it, then
 * a form in the same place. PlanCommentComposer takes the pending selection and owns the writes to
 * the annotations atom, while Offer holds the state of a single offer. The comment is stored while
 * it is being typed, so submitting merely closes the form, and cancelling has to remove what was
 * stored.
 */
import { useSetAtom } from "jotai";
import { MessageSquarePlus } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { createPortal } from "react-dom";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import {
  addPlanAnnotation,
  type PlanAnnotation,
  planAnnotationsAtom,
  removePlanAnnotation,
} from "#ui/base/state/plans.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { CommentForm, Quote } from "./comment-form.tsx";
import { floatingLook, type PlanElements, useFloatingBox } from "./floating.ts";
import { useEvent } from "./use-event.ts";
import { type PendingSelection, usePlanSelection } from "./use-plan-selection.ts";

interface PlanCommentComposerProps extends PlanElements {
  chatId: number;
  planText: string;
  annotations: readonly PlanAnnotation[];
}

/** Offers to comment on the selected passage, beside it. */
export function PlanCommentComposer({
  root,
  scrollArea,
  chatId,
  planText,
  annotations,
}: PlanCommentComposerProps) {
  const { selection, dismiss } = usePlanSelection(root, annotations);
  const setAnnotations = useSetAtom(planAnnotationsAtom);
  if (!selection) return null;

  const { anchor } = selection;
  // Removing and adding again makes this both insert and update, so repeated writes under one id
  // leave one annotation. An empty comment stops after the removal, which is how it gets deleted.
  const write = (id: string, comment: string) =>
    setAnnotations((all) => {
      const others = removePlanAnnotation(all, chatId, id);
      const annotation = { ...anchor, id, chatId, comment, createdAt: Date.now() };
      return comment ? addPlanAnnotation(others, annotation) : others;
    });
  // The key is made of the passage's offset and length, so another selection mounts a new Offer
  // with a new id and a closed form.
  return createPortal(
    <Offer
      key={`${anchor.startOffset}:${anchor.selectionLength}`}
      {...selection}
      planText={planText}
      scrollArea={scrollArea}
      onWrite={write}
      onDismiss={dismiss}
    />,
    document.body,
  );
}

interface OfferProps extends PendingSelection, Pick<PlanElements, "scrollArea"> {
  planText: string;
  onWrite(id: string, comment: string): void;
  onDismiss(): void;
}

function Offer({ anchor, place, planText, scrollArea, onWrite, onDismiss }: OfferProps) {
  const { t } = useTranslator("home");
  const [isEditing, setEditing] = useState(false);
  // Made once per mount: each keystroke then replaces the same annotation instead of adding one.
  const [id] = useState(() => crypto.randomUUID());
  // The model may write the plan anew at any moment, also while the user writes about it.
  const [commentedText] = useState(planText);
  // An offer for a replaced plan text is withdrawn, but an open form is spared. If the form is
  // cancelled after such a change, this turns true and the offer goes as well.
  const isOutdated = planText !== commentedText && !isEditing;
  const dismiss = useEffectEvent(onDismiss);
  useEffect(() => {
    if (isOutdated) dismiss();
  }, [isOutdated]);
  const ref = useFloatingBox(place);
  // Scrolling closes the bare button but not the form. A mouse press outside closes either, and
  // leaves a comment typed so far stored.
  useEvent(scrollArea, "scroll", () => isEditing || onDismiss());
  useEvent(
    document,
    "mousedown",
    ({ target }) => ref.current?.contains(target as Node) || onDismiss(),
  );
  // Escape pressed in the text area doesn't get here, since CommentForm stops it and calls
  // onEscape.
  useEvent(document, "keydown", ({ key }) => key === "Escape" && onDismiss());

  /** The form is outside the panel; when it closes, the focus returns to the plan. */
  const leave = (action: () => void) => {
    scrollArea.focus({ preventScroll: true });
    action();
  };
  const giveUp = () => onWrite(id, "");

  if (!isEditing)
    return (
      <div ref={ref} className="fixed z-50 flex rounded-2 shadow-menu">
        <IconButton
          variant="ink"
          label={t("preview.planPanel.addComment")}
          onClick={() => setEditing(true)}
        >
          <MessageSquarePlus />
        </IconButton>
      </div>
    );
  return (
    <div
      ref={ref}
      role="dialog"
      aria-label={t("preview.planPanel.addCommentOnSelected")}
      className={cn(floatingLook, "flex flex-col gap-2")}
    >
      <Quote text={anchor.selectedText} />
      <CommentForm
        submitLabel={t("preview.planPanel.addComment2")}
        onChange={(comment) => onWrite(id, comment)}
        onSubmit={() => {
          // After submitting, the text selection is dropped too. Cancel keeps it, because the
          // button for the same passage comes back.
          leave(onDismiss);
          getSelection()?.removeAllRanges();
        }}
        onCancel={() => {
          giveUp();
          leave(() => setEditing(false));
        }}
        onEscape={() => {
          giveUp();
          leave(onDismiss);
        }}
      />
    </div>
  );
}
