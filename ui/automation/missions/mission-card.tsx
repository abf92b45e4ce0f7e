/*
 * Shows one mission of the list as a card with its status, folder, progress and banners, and
 * offers the actions that suit its state. The card reads the mission summary for most of this and
 * asks the user-input hooks whether the active chat needs the user. Opening details is left to the
 * parent, which is told the tab to start on. Starting and pausing go through IPC calls; nothing
 * here edits the mission, so the card changes when its props do.
 */
import {
  CircleCheck,
  FileText,
  FolderOpen,
  MessageSquare,
  Pause,
  Play,
  Target,
  TriangleAlert,
} from "lucide-react";
import type { MissionStatus, MissionSummaryView } from "#bridge/contracts/mission.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Progress } from "#ui/kit/progress.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useChatConsents, useIsWaitingForUser } from "#ui/shared/user-input/use-user-input.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAction } from "../use-action.ts";
import { useOpenChat } from "../use-open-chat.ts";
import type { DetailsTab } from "./mission-details-dialog.tsx";
import { MissionStatusBadge, missionStatusTexts } from "./status-badge.tsx";
import { formatTime, showInFolder } from "./use-missions.ts";

/**
 * Without `as const` the tone would widen to string and lose its literal type.
 */
const ordinaryLook = { icon: <Target className="text-2" />, tone: "accent" } as const;
/**
 * Only the statuses that differ from the ordinary look are listed. A new entry also needs a place
 * in the status check in MissionCard, which narrows the type before indexing.
 */
const looks = {
  BLOCKED: { icon: <TriangleAlert className="text-warn" />, tone: "warn" },
  DONE: { icon: <CircleCheck className="text-ok" />, tone: "ok" },
} as const;

/**
 * These statuses get the start button, so a blocked mission can be started again from its card. IN
 * PROGRESS gets the pause button instead, and DONE gets neither.
 */
const startableStatuses = new Set<MissionStatus>(["PAUSED", "PLANNING", "BLOCKED"]);

interface MissionCardProps {
  mission: MissionSummaryView;
  /**
   * The argument is the tab to show first: this card passes "overview" or "artifacts".
   */
  onOpenDetails: (tab: DetailsTab) => void;
}

export function MissionCard({ mission, onOpenDetails }: MissionCardProps) {
  const { t, format } = useTranslator("home");
  const {
    title,
    status,
    missionDirPath,
    completedMilestones: done,
    totalMilestones: total,
  } = mission;
  // BLOCKED gives the warning triangle and the warn tone; PAUSED, for example, falls through to
  // the target icon and the accent tone.
  const { icon, tone } = status === "BLOCKED" || status === "DONE" ? looks[status] : ordinaryLook;
  // The two answers serve different parts of the card: isAsking opens the approval banner, while
  // isWaiting adds the badge beside the status.
  const isAsking = useChatConsents(mission.activeChatId).length > 0;
  const isWaiting = useIsWaitingForUser(mission.activeChatId);
  // A mission without milestones would divide 0 by 0 and yield NaN, so it counts as 0 percent.
  // With 2 of 3 done, 200 / 3 is 66.67 and rounds to 67. The progress bar and the text below it
  // share this number.
  const percent = total === 0 ? 0 : Math.round((done * 100) / total);
  // The last error shows only while the status is BLOCKED, so an error still stored on a mission
  // in another state stays hidden here. The approval banner needs just one of its two sources:
  // with pendingApprovalsCount at 0 it still appears when the active chat has an open consent. Its
  // button opens the overview tab, where both kinds of request can be answered.
  return (
    <Card role="article" aria-label={title} className="flex flex-col gap-2 p-3">
      <div className="flex flex-wrap items-center justify-between gap-2">
        <div className="flex min-w-0 grow basis-1/2 items-center gap-2 icon-16">
          {icon}
          <h2 className="own-direction truncate font-semibold">{title}</h2>
          <MissionStatusBadge status={status} />
          {isWaiting && <Badge variant="ask">{t("chat:waitingForYou")}</Badge>}
          <Badge variant="line">{mission.projectName}</Badge>
        </div>
        <MissionActions mission={mission} onOpenDetails={onOpenDetails} />
      </div>
      <p className="own-direction line-clamp-2 wrap-anywhere text-2">{mission.objective}</p>
      <Tooltip text={t("automation.missions.open2", { missionDirPath })}>
        <button
          type="button"
          onClick={() => showInFolder(missionDirPath)}
          className="flex max-w-full items-center gap-1.5 self-start rounded-1 font-mono text-micro text-3 icon-12 hover:text-1"
        >
          <FolderOpen />
          <span className="truncate">{missionDirPath}</span>
        </button>
      </Tooltip>
      <Progress
        aria-label={t("automation.missions.milestones")}
        value={percent}
        tone={tone}
        className="mt-1"
      />
      <div className="flex flex-wrap gap-x-4 text-small text-3">
        <span className="mr-auto text-2">
          {t("automation.missions.phases", { done, total, percent })}
        </span>
        <span>{t("automation.missions.manager", { manager: mission.manager })}</span>
        <span>
          {t("automation.missions.updated", { updatedAt: formatTime(format, mission.updatedAt) })}
        </span>
      </div>
      {status === "BLOCKED" && mission.lastError && (
        <Banner variant="danger">{mission.lastError}</Banner>
      )}
      {(mission.pendingApprovalsCount > 0 || isAsking) && (
        <Banner
          variant="warn"
          action={
            <Button size="sm" variant="ask" onClick={() => onOpenDetails("overview")}>
              {t("automation.missions.reviewApproval")}
            </Button>
          }
        >
          <strong className="font-semibold">
            {t("automation.missions.actionApprovalRequired")}
          </strong>{" "}
          {t("automation.missions.workerAsksPermission")}
        </Banner>
      )}
    </Card>
  );
}

/**
 * Takes the same props as the card. The chat and report buttons exist only when there is something
 * to open, whereas the consensus button is present in each state.
 */
function MissionActions({ mission, onOpenDetails }: MissionCardProps) {
  const { t } = useTranslator("home");
  // The project id and slug together identify the mission in both calls below; the slug is not
  // sent alone.
  const { projectId, slug, latestChatId, artifactsCount } = mission;
  const openChat = useOpenChat();
  const start = useAction(ipcClient.mission.startMission, {
    success: t("automation.missions.missionExecutionStarted"),
    failure: t("automation.missions.failedStartMission"),
  });
  // The success text is a function because it names the status that the call returns, not the one
  // that was requested.
  const setStatus = useAction(ipcClient.mission.updateStatus, {
    success: ({ status }) =>
      t("automation.missions.missionStatusSet", { status: missionStatusTexts[status] }),
    failure: t("automation.missions.failedUpdateMissionStatus"),
  });
  // Start and pause never appear together, since IN PROGRESS is not among the startable statuses.
  return (
    <div className="flex items-center gap-1">
      {latestChatId !== null && (
        <Tooltip text={t("automation.missions.openLatestAiChat")}>
          <Button size="sm" variant="ghost" onClick={() => openChat(latestChatId)}>
            <MessageSquare />
            {t("automation.missions.aiChat", { latestChatId })}
          </Button>
        </Tooltip>
      )}
      {artifactsCount > 0 && (
        <Tooltip text={t("automation.missions.viewMissionOutputReports")}>
          <Button size="sm" variant="ghost" onClick={() => onOpenDetails("artifacts")}>
            <FileText />
            {t("automation.missions.reportCount", { count: artifactsCount })}
          </Button>
        </Tooltip>
      )}
      <Button size="sm" onClick={() => onOpenDetails("overview")}>
        {t("automation.missions.consensus")}
      </Button>
      {startableStatuses.has(mission.status) && (
        <IconButton
          size="sm"
          label={t("automation.missions.startMission")}
          onClick={() => start.mutate({ projectId, slug })}
        >
          <Play />
        </IconButton>
      )}
      {mission.status === "IN PROGRESS" && (
        <IconButton
          size="sm"
          label={t("automation.missions.pauseMission")}
          onClick={() => setStatus.mutate({ projectId, slug, status: "PAUSED" })}
        >
          <Pause />
        </IconButton>
      )}
    </div>
  );
}
