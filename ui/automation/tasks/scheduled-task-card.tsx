/*
 * Shows one scheduled task as a card: a header that folds out the prompt and some facts, with the
 * actions beside it. The header combines the stored task with the live state of its last chat, so
 * that a run or an open question shows even when the stored status doesn't say so. Run, pause and
 * resume call the host through ipcClient, while edit and delete are left to the parent. The facts
 * are mounted only while the card is unfolded, so a folded card doesn't ask for its token total.
 */
import { useQuery } from "@tanstack/react-query";
import { CirclePause, CirclePlay, MessageSquare, Pencil, Trash2, Zap } from "lucide-react";
import { useState } from "react";
import { lacksProject, type ScheduledTask } from "#bridge/contracts/task.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Chevron } from "#ui/kit/chevron.tsx";
import { cn } from "#ui/kit/cn.ts";
import { onFirstClick } from "#ui/kit/first-click.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useApps } from "#ui/base/data/use-apps.ts";
import { useMcpServers } from "#ui/base/data/use-mcp-servers.ts";
import { useTime } from "#ui/base/hooks/use-now.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { isChatStreamActive } from "#ui/shared/chat-stream/manager.ts";
import { useChatStreamState } from "#ui/shared/chat-stream/state-hooks.ts";
import { useIsWaitingForUser } from "#ui/shared/user-input/use-user-input.ts";
import { useAction } from "../use-action.ts";
import { useOpenChat } from "../use-open-chat.ts";
import { lastRunLabel, scheduleMinutesLabel } from "./schedules.ts";

interface ScheduledTaskCardProps {
  task: ScheduledTask;
  /**
   * Not just for the pencil: run and pause call it too when the task lacksProject.
   */
  onEdit: (task: ScheduledTask) => void;
  onDelete: (task: ScheduledTask) => void;
}

export function ScheduledTaskCard(props: ScheduledTaskCardProps) {
  const { t } = useTranslator("home");
  const { task } = props;
  const [isExpanded, setExpanded] = useState(false);
  // Undefined when the id is null or not in the list. The badge for the project's type is then
  // left out, and TaskFacts falls back on its own words.
  const project = useApps().apps.find(({ id }) => id === task.projectId);
  const lastRun = useTime((now) => t(lastRunLabel(task.lastRunAt, now)));
  const isAsking = useIsWaitingForUser(task.lastChatId);
  const lastRunTurn = useChatStreamState(task.lastChatId);
  // Either source is enough. The stored status covers a run without a known stream, and an active
  // stream in the last chat counts even if the stored status is already something else.
  const isRunning =
    task.lastStatus === "running" || (lastRunTurn !== null && isChatStreamActive(lastRunTurn));
  const hasFailed = task.lastStatus === "failed";
  // Both conditions are needed: once the task is enabled again, the old status must no longer
  // replace the schedule line with the stored summary. It also brings out the paused badge for a
  // manual task, which otherwise has no such badge, since its scheduleMinutes is null.
  const waitsForApproval = task.lastStatus === "needs_approval" && !task.enabled;
  // The actions stand next to the header button and not inside it, because a button can't contain
  // other buttons.
  return (
    <Card role="article" aria-label={task.title} variant={task.enabled ? "paper" : "sunken"}>
      <div className="flex items-center gap-2 pr-2">
        <button
          type="button"
          aria-expanded={isExpanded}
          onClick={() => setExpanded(!isExpanded)}
          className="flex min-w-0 flex-1 items-center gap-2 p-2 text-left -outline-offset-2 icon-16"
        >
          <Chevron open={isExpanded} />
          <span className="min-w-0">
            <span className="flex items-center gap-2">
              <span className={cn("truncate font-medium", !task.enabled && "text-2")}>
                {task.title}
              </span>
              {(task.scheduleMinutes !== null || waitsForApproval) && (
                <Badge variant={task.enabled ? "ok" : "plain"}>
                  {task.enabled ? t("automation.tasks.scheduled") : t("automation.tasks.paused")}
                </Badge>
              )}
              {project && (
                <Badge variant="line">
                  {project.type === "chat"
                    ? t("automation.tasks.codeless")
                    : t("automation.tasks.code")}
                </Badge>
              )}
              {isRunning && !isAsking && (
                <Badge>
                  <Spinner /> {t("automation.tasks.running")}
                </Badge>
              )}
              {isAsking && <Badge variant="ask">{t("chat:waitingForYou")}</Badge>}
              {hasFailed && <Badge variant="danger">{t("automation.tasks.failed")}</Badge>}
            </span>
            <span className="block text-small text-3">
              {waitsForApproval
                ? task.lastResultSummary
                : [
                    t(scheduleMinutesLabel(task.scheduleMinutes)),
                    // A run that failed leaves no time.
                    ...(task.lastRunAt || !hasFailed ? [lastRun] : []),
                  ].join(" · ")}
            </span>
          </span>
        </button>
        <TaskActions {...props} />
      </div>
      {isExpanded && (
        <div className="flex flex-col gap-2 border-t px-8 py-3">
          {hasFailed && <Banner variant="danger">{task.lastResultSummary}</Banner>}
          <p className="wrap-anywhere whitespace-pre-wrap select-text">{task.prompt}</p>
          <TaskFacts task={task} projectName={project?.name} />
        </div>
      )}
    </Card>
  );
}

/**
 * Run and pause share one rule: a task that lacksProject goes to the editor, and no call is sent
 * for it.
 */
function TaskActions({ task, onEdit, onDelete }: ScheduledTaskCardProps) {
  const { t } = useTranslator("home");
  // While lastChatId is null there is no run to open, so that button is disabled. The second check
  // in its handler narrows the type for openChat.
  const { id: taskId, enabled, lastChatId } = task;
  const openChat = useOpenChat();
  const run = useAction(ipcClient.task.runTaskNow, {
    success: t("automation.tasks.taskStarted"),
    failure: t("automation.tasks.failedRunTask"),
  });
  // Only a failure has a text here. Success shows in the button itself, whose icon and label
  // follow task.enabled once the parent passes the updated task.
  const update = useAction(ipcClient.task.updateTask, {
    failure: t("automation.tasks.failedUpdateTask"),
  });
  return (
    <div className="flex gap-1">
      <IconButton
        size="sm"
        label={t("automation.tasks.runNow")}
        onClick={onFirstClick(() => (lacksProject(task) ? onEdit(task) : run.mutate(taskId)))}
      >
        <Zap />
      </IconButton>
      <IconButton
        size="sm"
        label={t("automation.tasks.openLatestRun")}
        disabled={lastChatId === null}
        onClick={() => lastChatId !== null && openChat(lastChatId)}
      >
        <MessageSquare />
      </IconButton>
      <IconButton
        size="sm"
        label={enabled ? t("automation.tasks.pause") : t("automation.tasks.resume")}
        onClick={() =>
          lacksProject(task) ? onEdit(task) : update.mutate({ taskId, enabled: !enabled })
        }
      >
        {enabled ? <CirclePause /> : <CirclePlay />}
      </IconButton>
      <IconButton size="sm" label={t("common:edit")} onClick={() => onEdit(task)}>
        <Pencil />
      </IconButton>
      <IconButton size="sm" label={t("common:delete")} onClick={() => onDelete(task)}>
        <Trash2 />
      </IconButton>
    </div>
  );
}

function TaskFacts({ task, projectName }: { task: ScheduledTask; projectName?: string }) {
  const { t, format } = useTranslator("home");
  const { id: taskId, projectId } = task;
  const { data: servers } = useMcpServers();
  // Nothing is fetched for a task that has no chat yet. The total can still grow while the task
  // itself stays the same, so one kept from an earlier unfolding must count as stale. Data that is
  // missing once loading is over reads as 0.
  const tokens = useQuery({
    queryKey: queryKeys.tasks.tokens({ taskId }),
    queryFn: () => ipcClient.task.getTaskTokenTotal(taskId),
    enabled: task.lastChatId !== null,
    // The turn goes on after the task's last change.
    staleTime: 0,
  });
  // A server that the list doesn't contain, or not yet, is shown by its number, so id 5 reads "#5"
  // and doesn't vanish from the line. A null list gives undefined, and the line is then left out
  // just as for an empty one.
  const tools = task.mcpServerIds?.map(
    (id) => servers?.find((server) => server.id === id)?.name ?? `#${id}`,
  );
  // Null is a real value here and means the default chat project. For an id whose project isn't in
  // the list, the text shows the id in place of the name.
  const project =
    projectId === null
      ? t("automation.tasks.defaultChatProject")
      : (projectName ?? t("automation.tasks.project", { projectId }));
  return (
    <div className="flex flex-wrap gap-x-4 text-small text-2">
      <span>{t("automation.tasks.project2", { project })}</span>
      {!!tools?.length && <span>{t("automation.tasks.tools", { tools: tools.join(", ") })}</span>}
      <span>
        {t("automation.tasks.tokens", {
          tokens: tokens.isLoading
            ? t("automation.tasks.loading")
            : format.number(tokens.data ?? 0),
        })}
      </span>
    </div>
  );
}
