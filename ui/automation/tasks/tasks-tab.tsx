/*
 * Shows one page of scheduled tasks, with deletion and page turning. The page's state comes in
 * from the parent, so the list, the failure notice and the pager read the same query. Editing is
 * handed back through `onEdit`, while deletion stays here: a card puts its task into the dialog's
 * state, and confirming sends the request.
 */
import { ChevronLeft, ChevronRight, Clock } from "lucide-react";
import type { ScheduledTask } from "#bridge/contracts/task.ts";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { EmptyState } from "#ui/kit/empty-state.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { LoadFailure } from "#ui/kit/load-failure.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useDialogSubject } from "../use-dialog-subject.ts";
import { ScheduledTaskCard } from "./scheduled-task-card.tsx";
import { type TaskPageState, useDeleteTask } from "./use-tasks.ts";

interface TasksTabProps {
  taskPage: TaskPageState;
  onEdit: (task: ScheduledTask) => void;
}

export function TasksTab({ taskPage, onEdit }: TasksTabProps) {
  const { t } = useTranslator("home");
  // `total` is also 0 before data has come and after a failed first load, which is why the empty
  // state checks `isLoading` and `loadError` too.
  const { tasks, isLoading, loadError, refetch, total, pageCount } = taskPage;
  const deletion = useDialogSubject<ScheduledTask>();
  const deleteTask = useDeleteTask();
  return (
    <div className="flex flex-col gap-2">
      {loadError && (
        <LoadFailure
          title={t("automation.tasks.errorLoadingTasks")}
          error={loadError}
          onRetry={refetch}
        />
      )}
      {!isLoading && !loadError && total === 0 && (
        <EmptyState icon={<Clock />} title={t("automation.tasks.noTasksYet2")} className="py-12">
          {t("automation.tasks.createTaskRunPrompt")}
        </EmptyState>
      )}
      {tasks?.map((task) => (
        <ScheduledTaskCard key={task.id} task={task} onEdit={onEdit} onDelete={deletion.show} />
      ))}
      {pageCount > 1 && <Pager {...taskPage} />}
      <ConfirmDialog
        isOpen={deletion.props.open}
        title={t("automation.tasks.deleteTask2")}
        message={deletion.subject?.title}
        confirmText={t("common:delete")}
        onCancel={deletion.close}
        onConfirm={() => {
          // The dialog closes without waiting for the request, whose outcome is shown in a toast.
          // Closing keeps the subject, so the title stays while the dialog fades out.
          if (deletion.subject) deleteTask.mutate(deletion.subject.id);
          deletion.close();
        }}
      />
    </div>
  );
}

/**
 * Pages count from 1. With 21 tasks at ten a page, `pageCount` is 3, and the buttons are disabled
 * at 1 and 3, which keeps `page` in range.
 */
function Pager({ total, page, pageCount, setPage }: TaskPageState) {
  const { t } = useTranslator("home");
  return (
    <div className="flex items-center gap-1">
      <span className="flex-1 text-small text-3">
        {t("automation.tasks.tasksPage", { count: total, page, pageCount })}
      </span>
      <IconButton
        label={t("automation.tasks.previousPage")}
        disabled={page === 1}
        onClick={() => setPage(page - 1)}
      >
        <ChevronLeft />
      </IconButton>
      <IconButton
        label={t("automation.tasks.nextPage")}
        disabled={page === pageCount}
        onClick={() => setPage(page + 1)}
      >
        <ChevronRight />
      </IconButton>
    </div>
  );
}
