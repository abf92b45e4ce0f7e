import type { PlannerTask, PlannerTaskStatus } from "#bridge/contracts/planner.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { titleCaseWords } from "#ui/shared/text.ts";
import type { OpenState } from "../use-dialog-subject.ts";
import { CardBadges } from "./card-badges.tsx";

interface CardDetailsDialogProps extends OpenState {
  card: PlannerTask;
  onEdit: () => void;
  onDelete: () => void;
  onMove: (status: PlannerTaskStatus) => void;
}

export function CardDetailsDialog({
  card,
  onEdit,
  onDelete,
  onMove,
  ...dialog
}: CardDetailsDialogProps) {
  const isDone = card.status === "done";
  const closeAnd = (action: () => void) => () => {
    dialog.onOpenChange(false);
    action();
  };
  return (
    <Dialog
      {...dialog}
      size="lg"
      title={
        <span className="flex flex-wrap items-center gap-2">
          {card.title}
          <Badge variant={isDone ? "ok" : "plain"}>{titleCaseWords(card.status)}</Badge>
        </span>
      }
      description="Task details and next actions"
      footer={
        <>
          <Button variant="danger-line" className="mr-auto" onClick={closeAnd(onDelete)}>
            Delete
          </Button>
          <Button onClick={closeAnd(onEdit)}>Edit task</Button>
          <Button
            autoFocus
            variant="ink"
            onClick={closeAnd(() => onMove(isDone ? "todo" : "done"))}
          >
            {isDone ? "Reopen task" : "Mark done"}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <CardBadges card={card} spelledOut />
        <p className="wrap-anywhere whitespace-pre-wrap select-text">
          {card.description || (
            <span className="text-3">
              No notes yet. Add context so the next person can pick this up quickly.
            </span>
          )}
        </p>
        <p className="text-small text-3">
          Created {card.createdAt.toLocaleDateString()} · Updated{" "}
          {card.updatedAt.toLocaleDateString()}
        </p>
      </div>
    </Dialog>
  );
}
