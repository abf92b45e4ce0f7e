/*
 * Shows one plan comment under its quoted passage and lets the user edit or delete it in place.
 * Each change of the text goes straight into the shared annotations atom, so there is no separate
 * draft to save. `earlier` does two jobs: it keeps the text to return to, and while it is set the
 * card shows the form.
 */
import { useSetAtom } from "jotai";
import { Pencil, Trash2 } from "lucide-react";
import { useState } from "react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import {
  editPlanAnnotation,
  type PlanAnnotation,
  planAnnotationsAtom,
  removePlanAnnotation,
} from "#ui/base/state/plans.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { CommentForm, Quote } from "./comment-form.tsx";

export function PlanCommentCard({ annotation }: { annotation: PlanAnnotation }) {
  const { t } = useTranslator("home");
  const { id, chatId } = annotation;
  const setAnnotations = useSetAtom(planAnnotationsAtom);
  /** What the comment was before it is edited. */
  const [earlier, setEarlier] = useState<string>();
  // Works on the latest list from the atom, not on one from an earlier render. An emptied field
  // passes `earlier` instead, so editing can't leave a blank comment.
  const edit = (comment: string) =>
    setAnnotations((all) => editPlanAnnotation(all, { id, chatId, comment }));
  const stopEditing = () => setEarlier(undefined);
  // The edits are already stored, so they must be undone by writing: after "Fix" became "Fix it",
  // this stores "Fix" again. Saving just closes the form.
  const cancel = () => {
    if (earlier) edit(earlier);
    stopEditing();
  };

  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-center">
        <Quote text={annotation.selectedText} />
        <IconButton
          size="sm"
          label={t("preview.planPanel.editComment")}
          className="ml-2 self-start"
          onClick={() => setEarlier(annotation.comment)}
        >
          <Pencil />
        </IconButton>
        <IconButton
          size="sm"
          label={t("preview.planPanel.deleteComment")}
          className="self-start"
          onClick={() => setAnnotations((all) => removePlanAnnotation(all, chatId, id))}
        >
          <Trash2 />
        </IconButton>
      </div>
      {earlier ? (
        <CommentForm
          initialText={earlier}
          submitLabel={t("common:save")}
          onChange={(comment) => edit(comment || earlier)}
          onSubmit={stopEditing}
          onCancel={cancel}
          onEscape={cancel}
        />
      ) : (
        <p className="whitespace-pre-wrap wrap-anywhere">{annotation.comment}</p>
      )}
    </div>
  );
}
