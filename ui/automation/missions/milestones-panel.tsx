import { Circle, CircleCheck, CirclePause } from "lucide-react";
import type { MissionPendingApproval, MissionView } from "#bridge/contracts/mission.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Spinner } from "#ui/kit/spinner.tsx";
import { readableCall, revealAll } from "#ui/shared/user-input/consent-preview.ts";
import { ChatConsentBanner } from "#ui/shared/user-input/tool-consent-banner.tsx";
import { useChatConsents } from "#ui/shared/user-input/use-user-input.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { BotBadge } from "../bot-name.tsx";
import { useAction } from "../use-action.ts";
import { useOpenChat } from "../use-open-chat.ts";
import { DetailsSection, Rows } from "./details-section.tsx";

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
  todo: { label: phrase("home:automation.missions.toDo"), icon: <Circle className="text-3" /> },
};

const askedCategories = [
  "external_communication",
  "git_push",
  "financial_spend",
  "destructive_fs",
] as const;

export function MilestonesPanel({ mission }: { mission: MissionView }) {
  const { t } = useTranslator("home");
  const { activeChatId = null } = mission;
  const pending = mission.approvalsPending.filter(({ status }) => status === "pending");
  const isAsking = useChatConsents(activeChatId).length > 0;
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
            <Approval key={approval.id} mission={mission} approval={approval} />
          ))}
        </DetailsSection>
      )}
      <DetailsSection title={t("automation.missions.milestonesResponsibilities")}>
        <Rows>
          {mission.milestones.map((milestone) => (
            <Milestone
              key={milestone.id}
              milestone={milestone}
              isAtWork={mission.activeBot !== null}
            />
          ))}
        </Rows>
      </DetailsSection>
    </div>
  );
}

function Fact({ name, value, className }: { name: string; value: string; className?: string }) {
  return (
    <div className={className}>
      <dt className="text-small text-3">{name}</dt>
      <dd className="wrap-anywhere">{value}</dd>
    </div>
  );
}

function Approval({
  mission,
  approval: { id: approvalId, ...asked },
}: {
  mission: MissionView;
  approval: MissionPendingApproval;
}) {
  const approval = revealAll({ ...asked, command: asked.command && readableCall(asked.command) });
  const category = askedCategories.find((each) => each === approval.actionCategory);
  const { t } = useTranslator("home");
  const decide = useAction(
    (decision: "approved" | "rejected") =>
      ipcClient.mission.approveAction({
        projectId: mission.projectId,
        slug: mission.slug,
        approvalId,
        decision,
      }),
    {
      success: (decision) => t(`automation.missions.action.${decision}`),
      failure: t("automation.missions.failedResolveApproval"),
    },
  );
  return (
    <Card
      stripe="accent"
      className="mt-2 flex flex-col gap-2 border-accent-line bg-accent-wash p-3"
    >
      <p className="font-medium">
        {category
          ? t(`automation.missions.asks.${category}`, { bot: approval.requestingBot })
          : approval.summary}
      </p>
      {approval.command && (
        <code className="rounded-2 border bg-paper px-2 py-1 font-mono text-code wrap-anywhere whitespace-pre-wrap select-text">
          {approval.command}
        </code>
      )}
      <div className="flex flex-wrap items-center gap-2 text-small text-2">
        <span>{t("automation.missions.bot", { requestingBot: approval.requestingBot })}</span>·
        <span className="mr-auto">{t("automation.missions.tool", { tool: approval.tool })}</span>
        <Button size="sm" disabled={decide.isPending} onClick={() => decide.mutate("rejected")}>
          {t("automation.missions.reject")}
        </Button>
        <Button
          size="sm"
          variant="ask"
          disabled={decide.isPending}
          onClick={() => decide.mutate("approved")}
        >
          {t("automation.missions.approve")}
        </Button>
      </div>
    </Card>
  );
}

interface MilestoneProps {
  milestone: MissionView["milestones"][number];
  /** After a pause or a failure a milestone stays in progress, but nobody works on it. */
  isAtWork: boolean;
}

function Milestone({ milestone, isAtWork }: MilestoneProps) {
  const { t } = useTranslator("home");
  const { status, title, botName, chatId, summary } = milestone;
  const mark = marks[status === "in_progress" && !isAtWork ? "halted" : status];
  const openChat = useOpenChat();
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
        {summary && <p className="text-small text-2">{summary}</p>}
      </div>
      {chatId != null && (
        <Button size="sm" variant="ghost" onClick={() => openChat(chatId)}>
          {t("automation.missions.chat", { chatId })}
        </Button>
      )}
    </li>
  );
}
