/*
 * Lists the scheduled tasks in the sidebar and holds the single edit dialog and the single delete
 * question that the rows share. A row only reports what was clicked; the editor and deletion
 * states remember which task is meant, and the dialogs read it from there. Opened without a task,
 * the same editor creates one. Each row derives its icon and tooltip from the task's schedule, its
 * last result and whether its last chat waits for the user.
 */
import {
  CirclePause,
  CircleQuestionMark,
  CircleX,
  Clock,
  EllipsisVertical,
  Pencil,
  Plus,
  Trash2,
} from "lucide-react";
import { lazy, Suspense } from "react";
import type { ScheduledTask } from "#bridge/contracts/task.ts";
import { ConfirmDialog } from "#ui/kit/confirm-dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Menu, MenuItem, MenuSeparator } from "#ui/kit/menu.tsx";
import { NavRow } from "#ui/kit/nav-row.tsx";
import { Status } from "#ui/kit/status.tsx";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useOpenings } from "#ui/kit/use-openings.ts";
import { useIsWaitingForUser } from "#ui/shared/user-input/use-user-input.ts";
import { EmptyNote } from "#ui/shell/sidebar/group-label.tsx";
import { SidebarSection, SidebarSectionAction } from "#ui/shell/sidebar/section.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useDialogSubject } from "../use-dialog-subject.ts";
import { scheduleLabel } from "./schedules.ts";
import { useTaskDialog } from "./use-task-dialog.ts";
import { useDeleteTask, useTaskList } from "./use-tasks.ts";

/**
 * lazy needs a module with a default export, so the named one is wrapped. The import starts when
 * the component is first rendered.
 */
const SidebarTaskDialog = lazy(async () => ({
  default: (await import("./sidebar-task-dialog.tsx")).SidebarTaskDialog,
}));

export function SidebarTasksSection() {
  const { t } = useTranslator("home");
  // Asks for the first page only, which holds up to 100 tasks, as the section has no paging.
  const { data, isLoading } = useTaskList({ page: 1, pageSize: 100 });
  const editor = useTaskDialog(data?.items);
  // While this is 0 the edit dialog isn't rendered at all, so its code isn't loaded before it is
  // needed.
  const openings = useOpenings(editor.props.open);
  // The delete question is rendered even while it is closed and has no subject. That is why its
  // title has a fallback and its confirm handler checks for a task.
  const deletion = useDialogSubject<ScheduledTask>();
  const deleteTask = useDeleteTask();
  return (
    <>
      <SidebarSection
        id="tasks"
        label={t("automation.tasks.tasksLabel")}
        actions={
          <SidebarSectionAction
            title={t("automation.tasks.newTask")}
            onClick={() => editor.show(undefined)}
          >
            <Plus />
          </SidebarSectionAction>
        }
      >
        {isLoading && (
          <Status variant="busy" className="px-2 py-1">
            {t("automation.tasks.loadingTasks")}
          </Status>
        )}
        {data?.items.length === 0 && <EmptyNote>{t("automation.tasks.noTasksYet")}</EmptyNote>}
        {data?.items.map((task) => (
          <TaskRow
            key={task.id}
            task={task}
            onEdit={() => editor.show(task)}
            onDelete={() => deletion.show(task)}
          />
        ))}
      </SidebarSection>
      <Suspense>
        {openings > 0 && <SidebarTaskDialog {...editor.props} task={editor.subject} />}
      </Suspense>
      <ConfirmDialog
        isOpen={deletion.props.open}
        title={t("automation.tasks.deleteTask")}
        message={t("automation.tasks.deleteActionCannotUndone", {
          title: deletion.subject?.title ?? "",
        })}
        confirmText={t("common:delete")}
        confirmDisabled={deleteTask.isPending}
        onCancel={deletion.close}
        onConfirm={() => {
          // The question closes only after the task has been deleted, and stays open on a failure.
          // Until then the confirm button is disabled, so that a second click doesn't send the
          // same id again.
          if (deletion.subject)
            deleteTask.mutate(deletion.subject.id, { onSuccess: deletion.close });
        }}
      />
    </>
  );
}

interface TaskRowProps {
  task: ScheduledTask;
  /**
   * Runs on a click on the row itself as well as from the menu.
   */
  onEdit: () => void;
  onDelete: () => void;
}

function TaskRow({ task, onEdit, onDelete }: TaskRowProps) {
  const { t } = useTranslator("home");
  const isAsking = useIsWaitingForUser(task.lastChatId);
  // Null becomes an empty text, so that the prefix can be tested below and the note is always a
  // string.
  const summary = task.lastResultSummary ?? "";
  let icon = <Clock />;
  // What a task with nothing to report shows: the clock and its schedule, such as "Every 2h" for
  // 120 minutes.
  let note: string = t(scheduleLabel(task.scheduleMinutes));
  // The first match wins: an open question hides an earlier failure, and a failure hides a pause.
  if (isAsking) {
    icon = <CircleQuestionMark className="text-accent" />;
    note = t("chat:waitingForYou");
  } else if (task.lastStatus === "failed") {
    icon = <CircleX className="text-danger" />;
    note = summary;
  } else if (!task.enabled && summary.startsWith("Paused, ")) {
    // The host has paused it, and says why.
    icon = <CirclePause />;
    // The pause is recognised by how the summary begins. A disabled task with any other summary
    // keeps the clock and its schedule.
    note = summary;
  }
  // The menu button lies over the row and is transparent until the row is hovered or has the
  // focus; the row's padding grows at the same moments, so that a long title doesn't run under it.
  // The popup's own condition keeps the button visible while its menu is open, even when the
  // pointer has left the row.
  return (
    <div className="group/task relative">
      <Tooltip text={note} side="right">
        <NavRow
          icon={icon}
          onClick={onEdit}
          className="group-focus-within/task:pr-8 group-hover/task:pr-8"
        >
          {task.title}
        </NavRow>
      </Tooltip>
      <Menu
        align="end"
        trigger={
          <IconButton
            size="sm"
            label={t("automation.tasks.taskActions")}
            className="absolute top-0.5 right-0.5 opacity-0 group-focus-within/task:opacity-100 group-hover/task:opacity-100 data-popup-open:opacity-100"
          >
            <EllipsisVertical />
          </IconButton>
        }
      >
        <MenuItem icon={<Pencil />} onClick={onEdit}>
          {t("common:edit")}
        </MenuItem>
        <MenuSeparator />
        <MenuItem danger icon={<Trash2 />} onClick={onDelete}>
          {t("common:delete")}
        </MenuItem>
      </Menu>
    </div>
  );
}
