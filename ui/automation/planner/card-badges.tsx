/*
 * Renders the row of badges that sums up a card: its bot, project, priority and deadline. The
 * short form suits the board, the spelled-out form the details dialog. Bot and deadline are left
 * out when the card has none, though the spelled-out form then says that there is no deadline.
 */
import { CalendarClock } from "lucide-react";
import type { PlannerTask } from "#bridge/contracts/planner.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { useNow } from "#ui/base/hooks/use-now.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { BotBadge } from "../bot-name.tsx";
import { deadlineParts, isOverdue } from "./board.ts";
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
  const { t, format } = useTranslator("home");
  const { botName, priority, dueAt } = card;
  const project = useProjectLabel(card.appId);
  // One moment serves both the year in the date and the test for lateness, so the two cannot
  // disagree within a render.
  const now = useNow();
  // The empty string is never shown, since the badge that uses `date` is rendered only with a
  // deadline.
  const date = dueAt ? format.date(dueAt, deadlineParts(dueAt, now)) : "";
  const isLate = isOverdue(card, now);
  // In the short form only the colour tells that a card is late, so the icon then carries the word
  // as its label. The spelled-out text already says it, and a label would repeat it.
  return (
    <div className="flex flex-wrap gap-1">
      {botName && <BotBadge name={botName} />}
      <Badge variant="line">
        <span className="truncate">{project}</span>
      </Badge>
      <Badge variant={priorityVariants[priority]}>
        {spelledOut
          ? t(`automation.planner.${priority}Priority`)
          : t(`automation.planner.${priority}`)}
      </Badge>
      {dueAt && (
        // A date of another year is wider than a card on a narrow board.
        <Badge variant={isLate ? "danger" : "line"} className="h-auto min-h-mark whitespace-normal">
          <CalendarClock
            aria-label={isLate && !spelledOut ? t("automation.planner.overdue") : undefined}
          />
          {spelledOut &&
            (isLate
              ? t("automation.planner.overdueAt", { date })
              : t("automation.planner.dueAt", { date }))}
          {!spelledOut && date}
        </Badge>
      )}
      {!dueAt && spelledOut && <Badge variant="line">{t("automation.planner.noDeadline")}</Badge>}
    </div>
  );
}
