import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAction } from "../use-action.ts";

const tasksPerPage = 10;

export function useTaskList(range: { page: number; pageSize: number }) {
  return useQuery({
    queryKey: queryKeys.tasks.page(range),
    queryFn: () => ipcClient.task.listTasks(range),
    placeholderData: keepPreviousData,
  });
}

export type TaskPageState = ReturnType<typeof useTaskPage>;

/** The tasks of the page that the user has turned to. */
export function useTaskPage() {
  const [page, setPage] = useState(1);
  const { data, isLoading, error, refetch } = useTaskList({ page, pageSize: tasksPerPage });
  const total = data?.totalCount ?? 0;
  const pageCount = Math.max(1, Math.ceil(total / tasksPerPage));
  // The last task of the last page was deleted.
  if (data && page > pageCount) setPage(pageCount);
  // A failed refresh is silent: the list stays as it was.
  const loadError = data ? null : error;
  return {
    tasks: data?.items,
    isLoading,
    loadError,
    refetch,
    total,
    page,
    pageCount,
    setPage,
  };
}

export function useDeleteTask() {
  const { t } = useTranslator("home");
  return useAction(ipcClient.task.deleteTask, {
    success: t("automation.tasks.taskDeleted"),
    failure: t("automation.tasks.failedDeleteTask"),
  });
}
