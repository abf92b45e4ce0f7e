import { CalendarClock } from "lucide-react";
import type { PlannerTask } from "#bridge/contracts/planner.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { useNow } from "#ui/base/hooks/use-now.ts";
import { titleCaseWords } from "#ui/shared/text.ts";
import { BotBadge } from "../bot-name.tsx";
import { formatShortDateTime, isOverdue } from "./board.ts";
import { useProjectLabel } from "./use-board-projects.ts";

const priorityVariants = { low: "plain", medium: "line", high: "warn" } as const;

/** `spelledOut` adds the words for which a card on the board has no room. */
export function CardBadges({
  card,
  spelledOut = false,
}: {
  card: PlannerTask;
  spelledOut?: boolean;
}) {
  const { botName, priority, dueAt } = card;
  const project = useProjectLabel(card.appId);
  const isLate = isOverdue(card, useNow());
  return (
    <div className="flex flex-wrap gap-1">
      {botName && <BotBadge name={botName} />}
      <Badge variant="line">
        <span className="truncate">{project}</span>
      </Badge>
      <Badge variant={priorityVariants[priority]}>
        {titleCaseWords(priority)}
        {spelledOut && " priority"}
      </Badge>
      {dueAt && (
        <Badge variant={isLate ? "danger" : "line"}>
          <CalendarClock aria-label={isLate && !spelledOut ? "Overdue" : undefined} />
          {spelledOut && (isLate ? "Overdue · " : "Due · ")}
          {formatShortDateTime(dueAt)}
        </Badge>
      )}
      {!dueAt && spelledOut && <Badge variant="line">No deadline</Badge>}
    </div>
  );
}
