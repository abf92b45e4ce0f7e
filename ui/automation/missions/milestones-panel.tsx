/*
 * Renders the state of one mission: its last error, key facts, requests that wait for the user,
 * and its milestones. The panel reduces the active bot and the active chat's waiting state to a
 * single openState and hands it to the milestone rows. A row uses that value only if its own
 * status is in_progress, and the result picks its icon and label from a shared table. Requests
 * come from two sources, tool consents of the active chat and approvals stored on the mission, and
 * share one section.
 */
import { Circle, CircleCheck, CirclePause, CircleQuestionMark } from "lucide-react";
import type { MissionView } from "#bridge/contracts/mission.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Spinner } from "#ui/kit/spinner.tsx";
import { MissionApproval, placeOf } from "#ui/shared/user-input/mission-approval.tsx";
import { ChatConsentBanner } from "#ui/shared/user-input/tool-consent-banner.tsx";
import { useChatConsents, useIsWaitingForUser } from "#ui/shared/user-input/use-user-input.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { BotBadge } from "../bot-name.tsx";
import { useOpenChat } from "../use-open-chat.ts";
import { DetailsSection, Rows } from "./details-section.tsx";

/**
 * Holds both milestone statuses and the display-only states halted and asking, which replace
 * in_progress. A status other than in_progress is used as a key directly, so a new status needs an
 * entry here. Labels are phrases rather than finished text because the table is built at module
 * load, where no translator hook can run; Milestone translates them.
 */
const marks = {
  done: {
    label: phrase("home:automation.missions.done"),
    icon: <CircleCheck className="text-ok" />,
  },
  in_progress: { label: phrase("home:automation.missions.inProgress"), icon: <Spinner /> },
  halted: {
    label: phrase("home:automation.missions.interrupted"),
    icon: <CirclePause className="text-2" />,
  },
  asking: {
    label: phrase("chat:waitingForYou"),
    icon: <CircleQuestionMark className="text-accent" />,
  },
  todo: { label: phrase("home:automation.missions.toDo"), icon: <Circle className="text-3" /> },
};

export function MilestonesPanel({ mission }: { mission: MissionView }) {
  const { t } = useTranslator("home");
  // An undefined chat id becomes null, so the hooks and the null check below deal with one empty
  // value.
  const { activeChatId = null } = mission;
  // Entries with another status are dropped, so they neither show a card nor keep the section
  // open.
  const pending = mission.approvalsPending.filter(({ status }) => status === "pending");
  // Both hooks run even when there is no active chat, because React needs the same hook calls on
  // each render.
  const isAsking = useChatConsents(activeChatId).length > 0;
  const isWaiting = useIsWaitingForUser(activeChatId);
  // The requests section appears if either source has something. In the milestone list, a missing
  // active bot wins over waiting: with activeBot null and isWaiting true, the open milestone shows
  // as halted, not asking.
  return (
    <div className="flex flex-col gap-6">
      {mission.lastError && <Banner variant="danger">{mission.lastError}</Banner>}
      <dl className="grid grid-cols-3 gap-3">
        <Fact
          name={t("automation.missions.activeCommand")}
          value={mission.activeBot ?? t("automation.missions.awaitingDispatch")}
        />
        <Fact
          name={t("automation.missions.nextMilestone")}
          value={mission.nextMilestoneId ?? t("automation.missions.complete")}
        />
        <Fact
          name={t("automation.missions.humanGates")}
          value={mission.hitlPolicy.enabled ? t("common:enabled") : t("common:disabled")}
        />
        <Fact
          name={t("automation.missions.objective")}
          value={mission.objective}
          className="col-span-3"
        />
      </dl>
      {(pending.length > 0 || isAsking) && (
        <DetailsSection title={t("automation.missions.pendingHumanInLoop")}>
          {isAsking && activeChatId !== null && (
            <Card className="mt-2">
              <ChatConsentBanner chatId={activeChatId} />
            </Card>
          )}
          {pending.map((approval) => (
            <Card key={placeOf(pending) + approval.id} className="mt-2">
              <MissionApproval mission={mission} approval={approval} />
            </Card>
          ))}
        </DetailsSection>
      )}
      <DetailsSection title={t("automation.missions.milestonesResponsibilities")}>
        <Rows>
          {mission.milestones.map((milestone) => (
            <Milestone
              key={milestone.id}
              milestone={milestone}
              openState={
                mission.activeBot === null ? "halted" : isWaiting ? "asking" : "in_progress"
              }
            />
          ))}
        </Rows>
      </DetailsSection>
    </div>
  );
}

/**
 * One term and value pair of the grid above. The className goes on the wrapper, which is the grid
 * cell, so the objective can span all three columns.
 */
function Fact({ name, value, className }: { name: string; value: string; className?: string }) {
  return (
    <div className={className}>
      <dt className="text-small text-3">{name}</dt>
      <dd className="own-direction wrap-anywhere">{value}</dd>
    </div>
  );
}

interface MilestoneProps {
  milestone: MissionView["milestones"][number];
  /** Of the milestone in progress. After a pause or a failure it stays so, but nobody works on it. */
  openState: "in_progress" | "asking" | "halted";
}

function Milestone({ milestone, openState }: MilestoneProps) {
  const { t } = useTranslator("home");
  const { status, title, botName, chatId, summary } = milestone;
  // For example, in_progress with openState "halted" gives the pause icon and the interrupted
  // label, while a done milestone keeps its check mark whatever openState says.
  const mark = marks[status === "in_progress" ? openState : status];
  const openChat = useOpenChat();
  // The icon has no text, so the span carries the translated label for screen readers. The chat
  // button tests for null loosely: null and undefined both hide it, but an id of 0 would not.
  return (
    <li className="flex items-start gap-2">
      <span
        role="img"
        aria-label={t(mark.label)}
        className="flex h-slim w-4 shrink-0 items-center justify-center icon-16"
      >
        {mark.icon}
      </span>
      <div className="min-w-0 flex-1">
        <div className="flex min-h-slim flex-wrap items-center gap-x-2">
          <span className={cn(status === "done" && "text-2")}>{title}</span>
          {botName && <BotBadge name={botName} />}
        </div>
        {summary && <p className="own-direction text-small text-2">{summary}</p>}
      </div>
      {chatId != null && (
        <Button size="sm" variant="ghost" onClick={() => openChat(chatId)}>
          {t("automation.missions.chat", { chatId })}
        </Button>
      )}
    </li>
  );
}
