/*
 * Shows the sidebar's form for a new or an existing task and only names the project. useTaskForm
 * supplies the draft and the fields made from it, and a submit hands those fields to a mutation
 * that creates the task or updates the given one. After a successful save the draft is forgotten
 * and the dialog closes; after a failure both stay as they are.
 */
import { lacksProject } from "#bridge/contracts/task.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { FormDialog } from "#ui/kit/form-dialog.tsx";
import { changedFields } from "#ui/shared/changed-fields.ts";
import { useApps } from "#ui/base/data/use-apps.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAction } from "../use-action.ts";
import { sidebarSchedulePresets } from "./schedules.ts";
import {
  McpServersField,
  ModelField,
  type TaskDialogProps,
  useTaskForm,
  WhatAndWhenFields,
} from "./task-fields.tsx";

/** The short form: it never changes a task's project or whether it is enabled. */
export function SidebarTaskDialog(props: TaskDialogProps) {
  const { task, ...dialog } = props;
  const { t } = useTranslator("home");
  const state = useTaskForm(props, { presets: sidebarSchedulePresets, keptAs: "task" });
  // A new task has no project id and a task of the default chat project has null. Neither matches
  // an entry, so both get the default project's name.
  const project =
    useApps().apps.find(({ id }) => id === task?.projectId)?.name ??
    t("automation.tasks.defaultChatProject");
  // The fields are an argument of the mutation, so what is sent is what the form held at the
  // moment of submit.
  const save = useAction(
    (fields: typeof state.fields) =>
      task
        ? ipcClient.task.updateTask({ taskId: task.id, ...changedFields(task, fields) })
        : ipcClient.task.createTask(fields),
    {
      success({ scheduleMinutes }) {
        // Saving here leaves enabled as it was, so the message tells the user when the task still
        // won't run by itself. The schedule is taken from the saved result: a disabled manual task
        // that was just set to 60 minutes counts as paused, while one that stays manual is simply
        // reported as updated, unless it lacksProject.
        if (!task) return t("automation.tasks.taskCreated");
        // The user may have given it another plugin for the deleted one, and wait for its runs.
        const isPaused = !task.enabled && (scheduleMinutes !== null || lacksProject(task));
        return isPaused ? t("automation.tasks.stillPaused") : t("automation.tasks.taskUpdated");
      },
      failure: t("automation.tasks.failedSaveTask2"),
    },
  );
  const onSaved = () => {
    state.forget();
    dialog.onOpenChange(false);
  };
  const submitLabel = task ? t("automation.tasks.saveChanges") : t("automation.tasks.createTask");
  // For a task that lacksProject, the line below the schedule shows the stored summary in place of
  // a project name.
  return (
    <FormDialog
      {...dialog}
      title={task ? t("automation.tasks.editTask") : t("automation.tasks.newTask")}
      description={
        task
          ? t("automation.tasks.updateScheduledTask")
          : t("automation.tasks.createScheduledTaskAgent")
      }
      submitLabel={save.isPending ? t("common:saving") : submitLabel}
      size="lg"
      noValidate
      canSubmit={state.isComplete}
      isSaving={save.isPending}
      onSubmit={() => {
        // The problem text has no full stop of its own, so one is added here. Nothing is sent, and
        // the form stays open for the user to correct.
        if (state.problem) showError(`${state.problem}.`);
        else save.mutate(state.fields, { onSuccess: onSaved });
      }}
    >
      <WhatAndWhenFields state={state} />
      <p className="text-small text-2">
        {task && lacksProject(task)
          ? task.lastResultSummary
          : t("automation.tasks.project2", { project })}
      </p>
      <ModelField state={state} />
      <McpServersField state={state} />
    </FormDialog>
  );
}
