/*
 * Shows one card in full and offers to delete it, edit it, or mark it done or open again. The
 * dialog carries out none of these: each button asks for the dialog to close and then calls the
 * parent, which owns the follow-up dialogs and the move. The content comes straight from the
 * `card` prop, so a newer version of the card shows as soon as the parent passes it.
 */
import type { PlannerTask, PlannerTaskStatus } from "#bridge/contracts/planner.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { OpenState } from "../use-dialog-subject.ts";
import { CardBadges } from "./card-badges.tsx";

interface CardDetailsDialogProps extends OpenState {
  card: PlannerTask;
  onEdit: () => void;
  onDelete: () => void;
  /**
   * Gets only the wanted status; the parent works out the position in that column.
   */
  onMove: (status: PlannerTaskStatus) => void;
}

export function CardDetailsDialog({
  card,
  onEdit,
  onDelete,
  onMove,
  ...dialog
}: CardDetailsDialogProps) {
  const { t, format } = useTranslator("home");
  const isDone = card.status === "done";
  // Builds a click handler. Closing comes first because editing and deleting open dialogs of their
  // own, which should not have to share the screen with this one.
  const closeAnd = (action: () => void) => () => {
    dialog.onOpenChange(false);
    action();
  };
  // The focus starts on the last button, so Enter right after opening marks the card done or
  // reopens it, and does not reach the delete button that stands first in the footer.
  return (
    <Dialog
      {...dialog}
      size="lg"
      title={
        <span className="flex flex-wrap items-center gap-2">
          <span className="own-direction">{card.title}</span>
          <Badge variant={isDone ? "ok" : "plain"}>
            {t(`automation.planner.status.${card.status}`)}
          </Badge>
        </span>
      }
      description={t("automation.planner.taskDetailsNextActions")}
      footer={
        <>
          <Button variant="danger-line" className="mr-auto" onClick={closeAnd(onDelete)}>
            {t("common:delete")}
          </Button>
          <Button onClick={closeAnd(onEdit)}>{t("automation.planner.editTask")}</Button>
          <Button
            autoFocus
            variant="ink"
            onClick={closeAnd(() => onMove(isDone ? "todo" : "done"))}
          >
            {isDone ? t("automation.planner.reopenTask") : t("automation.planner.markDone")}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <CardBadges card={card} spelledOut />
        <p className="own-direction wrap-anywhere whitespace-pre-wrap select-text">
          {card.description || (
            <span className="text-3">{t("automation.planner.noNotesYetAdd")}</span>
          )}
        </p>
        <p className="text-small text-3">
          {t("automation.planner.createdUpdated", {
            created: format.date(card.createdAt, { dateStyle: "short" }),
            updated: format.date(card.updatedAt, { dateStyle: "short" }),
          })}
        </p>
      </div>
    </Dialog>
  );
}
