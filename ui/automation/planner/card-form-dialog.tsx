import { format } from "date-fns";
import { useState } from "react";
import type { PlannerTask } from "#bridge/contracts/planner.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Field } from "#ui/kit/field.tsx";
import { FormDialog } from "#ui/kit/form-dialog.tsx";
import { Select } from "#ui/kit/select.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useOpenings } from "#ui/kit/use-openings.ts";
import { OptionalLabel } from "../optional-label.tsx";
import type { OpenState } from "../use-dialog-subject.ts";
import { useAction } from "../use-action.ts";
import { noProject } from "../use-projects.ts";
import { plannerColumns, priorityOptions } from "./board.ts";
import { useBoardProjectOptions } from "./use-board-projects.ts";

/** A stored card, or what a new one begins with. */
export type CardDraft = Partial<PlannerTask>;

type CardFormDialogProps = OpenState & { draft: CardDraft };

function formOf(draft: CardDraft) {
  return {
    appId: draft.appId ?? noProject,
    title: draft.title ?? "",
    description: draft.description ?? "",
    status: draft.status ?? "todo",
    priority: draft.priority ?? "medium",
    botName: draft.botName ?? "",
    dueAt: draft.dueAt ? format(draft.dueAt, "yyyy-MM-dd'T'HH:mm") : "",
  };
}

function saveCard(taskId: number | undefined, form: ReturnType<typeof formOf>) {
  const fields = {
    ...form,
    appId: form.appId || null,
    title: form.title.trim(),
    description: form.description.trim(),
    botName: form.botName.trim() || null,
    dueAt: form.dueAt ? new Date(form.dueAt) : null,
  };
  return taskId === undefined
    ? ipcClient.planner.createTask(fields)
    : ipcClient.planner.updateTask({ taskId, ...fields });
}

export function CardFormDialog(props: CardFormDialogProps) {
  return <Content key={useOpenings(props.open)} {...props} />;
}

function Content({ draft, ...dialog }: CardFormDialogProps) {
  const isNew = draft.id === undefined;
  const projects = useBoardProjectOptions();
  const [form, setForm] = useState(() => formOf(draft));
  const change = (fields: Partial<typeof form>) => setForm((last) => ({ ...last, ...fields }));
  const save = useAction((fields: typeof form) => saveCard(draft.id, fields), {
    success: isNew ? "Task created" : "Task updated",
    failure: "Failed to save task",
  });
  const submitLabel = isNew ? "Create task" : "Save changes";
  return (
    <FormDialog
      {...dialog}
      title={isNew ? "Add work item" : "Edit task"}
      description="Capture the outcome now. Project and deadline are optional."
      submitLabel={save.isPending ? "Saving…" : submitLabel}
      canSubmit={form.title.trim() !== ""}
      size="lg"
      isSaving={save.isPending}
      onSubmit={() => save.mutate(form, { onSuccess: () => dialog.onOpenChange(false) })}
    >
      <Field label="Title">
        <TextField
          autoFocus
          size="lg"
          maxLength={180}
          placeholder="e.g. Review the onboarding flow"
          value={form.title}
          onValueChange={(title) => change({ title })}
        />
      </Field>
      <Field label={<OptionalLabel>Notes</OptionalLabel>}>
        <TextArea
          placeholder="What does done look like?"
          value={form.description}
          onChange={({ target }) => change({ description: target.value })}
        />
      </Field>
      <Field label={<OptionalLabel>Project</OptionalLabel>}>
        <Select
          size="lg"
          placeholder="Unknown project"
          value={form.appId}
          onValueChange={(appId) => change({ appId })}
          options={[{ value: noProject, label: "No project" }, ...projects]}
        />
      </Field>
      <div className="grid grid-cols-2 gap-3">
        <Field label="Status">
          <Select
            size="lg"
            value={form.status}
            onValueChange={(status) => change({ status })}
            options={plannerColumns.map(({ value, label }) => ({ value, label }))}
          />
        </Field>
        <Field label="Priority">
          <Select
            size="lg"
            value={form.priority}
            onValueChange={(priority) => change({ priority })}
            options={priorityOptions}
          />
        </Field>
      </div>
      <Field label={<OptionalLabel>Assigned Coworker Bot</OptionalLabel>}>
        <TextField
          size="lg"
          placeholder="e.g. Web Scout, Commercial Communicator, QA Sentinel"
          value={form.botName}
          onValueChange={(botName) => change({ botName })}
        />
      </Field>
      <Field
        label={<OptionalLabel>Deadline</OptionalLabel>}
        description="Reminders arrive one hour before and again five minutes before."
      >
        <TextField
          type="datetime-local"
          size="lg"
          value={form.dueAt}
          onValueChange={(dueAt) => change({ dueAt })}
        />
      </Field>
    </FormDialog>
  );
}
