/*
 * Shows a chat's agent tasks twice: as badges for the active ones, and as a collapsible list of
 * them all with status, tokens and cost. One query fetches the tasks over IPC and repeats itself
 * every second while something can still change. Both views get their tasks as props from that
 * query, so they agree within a render. With no tasks, nothing is drawn.
 */
import { useQuery } from "@tanstack/react-query";
import { Workflow } from "lucide-react";
import { useState } from "react";
import type { AgentTaskSummary } from "#bridge/contracts/agent-task.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Collapse } from "#ui/kit/collapse.tsx";
import { Dot } from "#ui/kit/dot.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { phrase, useTranslator, verbatim } from "#ui/base/translations/translator.ts";
import { StripToggle } from "./strip.tsx";

type Tasks = readonly AgentTaskSummary[];

const pollIntervalMs = 1000;
/**
 * Decides both which tasks get a badge and whether polling goes on, so an unfinished status that
 * is missing here would no longer be refreshed once the stream ends.
 */
const isActive = ({ status }: AgentTaskSummary) => status === "running" || status === "pending";

/** The sub-agents of a chat: those that run, and a summary of all. */
export function AgentSubtasks({ chatId, isStreaming }: { chatId: number; isStreaming: boolean }) {
  const tasks = useChatAgentTasks(chatId, isStreaming);
  return (
    tasks.length > 0 && (
      <>
        <RunningAgentsStrip tasks={tasks.filter(isActive)} />
        <AgentSubtasksPanel tasks={tasks} />
      </>
    )
  );
}

/** Polls while a task is active, and while the chat streams, since a turn may start one. */
function useChatAgentTasks(chatId: number, isStreaming: boolean): Tasks {
  const { data = [] } = useQuery({
    queryKey: queryKeys.agentTasks.forChat({ chatId }),
    queryFn: () => ipcClient.agentTask.listForChat({ chatId }),
    staleTime: 0,
    refetchOnWindowFocus: false,
    // Worked out anew from the latest data: when the stream is over and no task is active, the
    // expression is falsy and polling stops. Before any data has come, only isStreaming can keep
    // it going.
    refetchInterval: ({ state }) => (isStreaming || state.data?.some(isActive)) && pollIntervalMs,
  });
  return data;
}

/**
 * The keys carry the "chat:" prefix because RunningAgentsStrip calls useTranslator without a
 * namespace. A role that is not listed is shown as it stands.
 */
const roleLabels = new Map([
  ["explorer", phrase("chat:composer.strips.explorer")],
  ["executor", phrase("chat:composer.strips.executor")],
  ["tester", phrase("chat:composer.strips.tester")],
  ["debugger", phrase("chat:composer.strips.debugger")],
  ["reviewer", phrase("chat:composer.strips.reviewer")],
  ["architect", phrase("chat:composer.strips.architect")],
  ["verifier", phrase("chat:composer.strips.verifier")],
]);
const roleLabel = (role: string) => roleLabels.get(role) ?? verbatim(role);

function RunningAgentsStrip({ tasks }: { tasks: Tasks }) {
  const { t } = useTranslator();
  if (tasks.length === 0) return null;
  return (
    <div data-testid="running-agents" className="flex flex-wrap gap-1 px-3 py-2">
      {tasks.map(({ id, role, description }) => (
        <Badge key={id} variant="line" title={description} className="h-chip">
          <Spinner className="text-accent" />
          {t(roleLabel(role))}
        </Badge>
      ))}
    </div>
  );
}

function formatSubtaskCost(costUsd: number | null): string {
  if (costUsd === null) return "—";
  // 0.01234 becomes "$0.0123"; 0.00004 would round to "$0.0000", so it is shown as "<$0.0001".
  return costUsd < 0.0001 ? "<$0.0001" : `$${costUsd.toFixed(4)}`;
}

function AgentSubtasksPanel({ tasks }: { tasks: Tasks }) {
  const { t } = useTranslator("chat");
  const [isOpen, setOpen] = useState(false);
  // Drops the null costs, since an empty array adds nothing to flatMap: null, 0.01 and 0.02 leave
  // two costs and the total "$0.0300". The reduce below has no start value and would throw on an
  // empty list, hence the length check before it.
  const costs = tasks.flatMap(({ costUsd }) => costUsd ?? []);
  const running = tasks.filter(isActive).length;
  return (
    <section data-testid="agent-task-summary">
      <StripToggle
        open={isOpen}
        onToggle={setOpen}
        trailing={costs.length > 0 && formatSubtaskCost(costs.reduce((sum, cost) => sum + cost))}
      >
        <Workflow className="text-2" />
        {t("composer.strips.subtaskCount", { count: tasks.length })}
        {running > 0 && t("composer.strips.running", { running })}
      </StripToggle>
      <Collapse open={isOpen}>
        <ul className="max-h-xs overflow-y-auto px-3 pb-1.5">
          {tasks.map((task) => (
            <SubtaskRow key={task.id} {...task} />
          ))}
        </ul>
      </Collapse>
    </section>
  );
}

/**
 * SubtaskRow looks its colours up by status without a fallback, so each status needs an entry
 * here.
 */
const statusTones = {
  pending: { dot: "accent", badge: "ask" },
  running: { dot: "accent", badge: "ask" },
  completed: { dot: "plain", badge: "plain" },
  partial: { dot: "warn", badge: "warn" },
  blocked: { dot: "danger", badge: "danger" },
  failed: { dot: "danger", badge: "danger" },
} as const;

function SubtaskRow(task: AgentTaskSummary) {
  const { t } = useTranslator("chat");
  // The token figure appears if at least one count is known, and a null one is shown as 0: null
  // and 50 give "0+50".
  const { role, status, description, notes, cached, inputTokens, outputTokens, costUsd } = task;
  return (
    <li title={notes || description} className="flex h-slim items-center gap-2 text-small">
      <Dot variant={statusTones[status].dot} className="mx-1" />
      <span className="font-medium">{t(roleLabel(role))}</span>
      <Badge variant={statusTones[status].badge}>{t(`composer.strips.status.${status}`)}</Badge>
      {cached && <span className="text-micro text-3">{t("composer.strips.cached")}</span>}
      <span className="min-w-0 flex-1 truncate text-2">{description}</span>
      {(inputTokens ?? outputTokens) !== null && (
        <span className="text-micro text-3">
          {inputTokens ?? 0}+{outputTokens ?? 0}
          {t("composer.strips.tok")}
        </span>
      )}
      <span className="w-setting shrink-0 text-right text-micro text-3 tabular-nums">
        {formatSubtaskCost(costUsd)}
      </span>
    </li>
  );
}
