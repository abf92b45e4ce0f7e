/*
 * Shows the page's full form, which creates a task when none is given and otherwise saves the
 * changes to the given one. useTaskForm holds the draft and turns it into fields, and this dialog
 * adds the project and the enabled switch. A submit first reports state.problem, if there is one,
 * and only otherwise starts the save. The dialog closes at the very end of the save, so a failed
 * call leaves it open with the input in place.
 */
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { FormDialog } from "#ui/kit/form-dialog.tsx";
import { Switch } from "#ui/kit/switch.tsx";
import { changedFields } from "#ui/shared/changed-fields.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useAction } from "../use-action.ts";
import { taskSchedulePresets } from "./schedules.ts";
import { TargetProjectField } from "./target-project-field.tsx";
import {
  McpServersField,
  ModelField,
  type TaskDialogProps,
  useTaskForm,
  WhatAndWhenFields,
} from "./task-fields.tsx";

interface ScheduledTaskDialogProps extends TaskDialogProps {
  onCreated: () => void;
}

export function ScheduledTaskDialog({ onCreated, ...props }: ScheduledTaskDialogProps) {
  // The task is split off so that only the dialog's own props are spread into FormDialog, while
  // useTaskForm gets both.
  const { task, ...dialog } = props;
  const { t } = useTranslator("home");
  const state = useTaskForm(props, { presets: taskSchedulePresets, keptAs: "scheduled-task" });
  const { projectId, enabled } = state.form;

  async function saveScheduledTask(): Promise<void> {
    // A task stores null for the default chat project, but in the form null means that nothing has
    // been chosen. canSubmit holds back the second case, so a null that is sent is a real choice.
    const fields = { ...state.fields, projectId: projectId || null };
    if (task) {
      const changes = changedFields(task, { ...fields, enabled });
      await ipcClient.task.updateTask({ taskId: task.id, ...changes });
    } else {
      const { id: taskId } = await ipcClient.task.createTask(fields);
      // Dropped as soon as the task exists and before the next call: should that one fail, no
      // draft of a task already created is kept.
      state.forget();
      // The fields given to createTask don't include enabled, so a task that is to start out
      // paused needs this second call.
      if (!enabled) await ipcClient.task.updateTask({ taskId, enabled });
      onCreated();
    }
    dialog.onOpenChange(false);
  }
  const save = useAction<void, void>(saveScheduledTask, {
    success: task ? t("automation.tasks.taskUpdated") : t("automation.tasks.taskCreated"),
    failure: (message) =>
      message
        ? t("automation.tasks.failedSaveTask", { message })
        : t("automation.tasks.failedSaveTask2"),
  });

  // A missing title, prompt or project disables the submit button, whereas wrong custom minutes
  // leave it enabled and are explained on submit.
  return (
    <FormDialog
      {...dialog}
      title={task ? t("automation.tasks.editTask") : t("automation.tasks.newTask")}
      description={t("automation.tasks.configureWhatRunsWhen")}
      submitLabel={task ? t("automation.tasks.saveChanges") : t("automation.tasks.createTask")}
      size="lg"
      noValidate
      canSubmit={state.isComplete && projectId !== null}
      isSaving={save.isPending}
      onSubmit={() => (state.problem ? showError(state.problem) : save.mutate())}
    >
      <WhatAndWhenFields state={state} />
      <TargetProjectField
        projectId={projectId}
        onChange={(id) => state.change({ projectId: id })}
      />
      <ModelField state={state} />
      <McpServersField state={state} />
      <Switch
        label={t("common:enabled")}
        description={t("automation.tasks.recurringTasksOnlyRun")}
        checked={enabled}
        onCheckedChange={(isChecked) => state.change({ enabled: isChecked })}
      />
    </FormDialog>
  );
}
