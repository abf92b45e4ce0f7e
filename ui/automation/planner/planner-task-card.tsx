/*
 * Draws one planner task as a draggable card with its title, a clamped description, badges, and a
 * menu to edit or delete it. A click reports the task's id, while the menu hands over the whole
 * task, and a drag carries the id as text. The card keeps no state of its own. It renders again
 * when the task's serialised content differs, so what the parent passes besides the task takes
 * effect only along with such a change.
 */
import { Ellipsis, GripVertical, Pencil, Trash2 } from "lucide-react";
import { memo } from "react";
import type { PlannerTask } from "#bridge/contracts/planner.ts";
import { Card } from "#ui/kit/card.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { cardDragType } from "./board.ts";
import { CardBadges } from "./card-badges.tsx";

interface PlannerTaskCardProps {
  card: PlannerTask;
  // The callbacks must stay the same functions: only a changed card renders again.
  onOpen: (cardId: number) => void;
  onEdit: (card: PlannerTask) => void;
  onDelete: (card: PlannerTask) => void;
}

export const PlannerTaskCard = memo(function PlannerTaskCard({
  card,
  onOpen,
  onEdit,
  onDelete,
}: PlannerTaskCardProps) {
  const { t } = useTranslator("home");
  const { id, title, description } = card;
  return (
    <Card
      draggable
      data-testid={`planner-task-${id}`}
      onDragStart={({ dataTransfer }) => {
        // Drag data can only hold strings: id 7 travels as "7" under cardDragType, and the
        // receiver has to turn it back into a number and find the task.
        dataTransfer.setData(cardDragType, String(id));
        dataTransfer.effectAllowed = "move";
      }}
      className="flex gap-1 bg-raised py-2 pr-2 pl-1 transition-colors hover:border-line-field"
    >
      <span className="flex h-chip items-center text-3 icon-14">
        <GripVertical />
      </span>
      <div className="flex min-w-0 flex-1 flex-col gap-1.5">
        {/* ::before leaves room for the menu; ::after covers the card, so that a click anywhere opens it. */}
        <button
          type="button"
          onClick={() => onOpen(id)}
          className="own-direction font-medium wrap-anywhere before:float-right before:h-chip before:w-6 after:absolute after:inset-0"
        >
          {title}
        </button>
        {description && (
          <p className="own-direction line-clamp-3 text-small wrap-anywhere text-2">
            {description}
          </p>
        )}
        <CardBadges card={card} />
      </div>
      <Menu
        align="end"
        trigger={
          <IconButton
            size="sm"
            label={t("automation.planner.actionsFor", { title })}
            className="absolute top-1.5 right-1"
          >
            <Ellipsis />
          </IconButton>
        }
      >
        <MenuItem icon={<Pencil />} onClick={() => onEdit(card)}>
          {t("automation.planner.editTask")}
        </MenuItem>
        <MenuSeparator />
        <MenuItem danger icon={<Trash2 />} onClick={() => onDelete(card)}>
          {t("automation.planner.deleteTask2")}
        </MenuItem>
      </Menu>
    </Card>
  );
}, haveEqualCards);

/** Each fetch of the board brings new objects for all cards, also for those that are unchanged. */
function haveEqualCards(
  { card: a }: PlannerTaskCardProps,
  { card: b }: PlannerTaskCardProps,
): boolean {
  // Compares content, not identity. The order of the keys counts too, but a mere difference in
  // order costs no more than one extra render. The callbacks are left out of the comparison, so a
  // new callback for an unchanged card is ignored and the card goes on calling the old one.
  return JSON.stringify(a) === JSON.stringify(b);
}
