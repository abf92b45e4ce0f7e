import { QueryObserver, useQueryClient } from "@tanstack/react-query";
import { useEffect } from "react";
import type { PlannerTask } from "#bridge/contracts/planner.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import {
  notificationPermission,
  showNotification,
} from "#ui/shared/notifications/desktop-notifications.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { phrase } from "#ui/base/translations/translator.ts";

const minuteMs = 60_000;
/** How long after its time each is still shown. The last one waits for a computer that sleeps. */
const thresholds = [
  {
    key: "hour",
    beforeMs: 60 * minuteMs,
    graceMs: 1.5 * minuteMs,
    label: phrase("chat:composer.notifications.dueInOneHour"),
  },
  {
    key: "five",
    beforeMs: 5 * minuteMs,
    graceMs: 5 * minuteMs,
    label: phrase("chat:composer.notifications.dueInFiveMinutes"),
  },
];
const pollIntervalMs = 30_000;

/** Reminds of planner tasks that fall due soon. Once in a window. */
export function usePlannerReminders(): void {
  const queryClient = useQueryClient();
  // Not `useQuery`: every fetch would render the caller again, which is the window's whole frame.
  useEffect(() => {
    const observer = new QueryObserver(queryClient, {
      queryKey: queryKeys.planner.list({}),
      queryFn: () => ipcClient.planner.listTasks({}),
      refetchInterval: pollIntervalMs,
      // A reminder matters most while the window is out of sight.
      refetchIntervalInBackground: true,
    });
    return observer.subscribe(({ data: tasks, dataUpdatedAt }) => {
      if (tasks) remindOfDueTasks(tasks, dataUpdatedAt);
    });
  }, [queryClient]);
}

export function remindOfDueTasks(
  tasks: readonly Pick<PlannerTask, "id" | "title" | "status" | "dueAt">[],
  now: number,
): void {
  if (notificationPermission() !== "granted") return;
  for (const { id, title, status, dueAt } of tasks) {
    if (!dueAt || status === "done") continue;
    for (const { key, beforeMs, graceMs, label } of thresholds) {
      const lateMs = beforeMs - (dueAt.getTime() - now);
      const tag = `planner-reminder:${id}:${dueAt.toISOString()}:${key}`;
      // All windows share the local storage, so only one of them reminds.
      if (lateMs < 0 || lateMs > graceMs || localStorage.getItem(tag)) continue;
      showNotification(title, {
        body: String(phrase("chat:composer.notifications.plannerTask", { label })),
        tag,
      });
      localStorage.setItem(tag, "sent");
    }
  }
}
