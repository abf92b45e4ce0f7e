/*
 * Renders the dialog that creates a planner card or edits a stored one, depending on whether the
 * draft has an id. The draft is turned into plain form values, `useDraft` holds them while the
 * user types, and saving turns them back into the fields of a card. A new card is sent whole, an
 * edit only with the fields that differ from the stored card. Success drops the draft and closes
 * the dialog; after a failure it stays open with the input.
 */
import type { PlannerTask } from "#bridge/contracts/planner.ts";
import { formatLocalTime } from "#bridge/shared/local-time.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Field } from "#ui/kit/field.tsx";
import { FormDialog } from "#ui/kit/form-dialog.tsx";
import { Select } from "#ui/kit/select.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { OptionalLabel } from "../optional-label.tsx";
import type { OpenState } from "../use-dialog-subject.ts";
import { useAction } from "../use-action.ts";
import { useDraft } from "#ui/shared/use-draft.ts";
import { noProject } from "../use-projects.ts";
import { plannerColumns } from "./board.ts";
import { priorityOptions } from "./priority-options.ts";
import { useBoardProjectOptions } from "./use-board-projects.ts";

/** A stored card, or what a new one begins with. */
export type CardDraft = Partial<PlannerTask>;

type CardFormDialogProps = OpenState & {
  /** As it is now: the agent, a phone or another window may change it while the dialog is open. */
  draft: CardDraft;
};

/**
 * Replaces null and missing fields with values that the inputs can hold; `saveCard` reverses this.
 * The deadline is cut to 16 characters, the length of "2030-05-01T09:30", which is a
 * `datetime-local` value down to the minute. Each value is a primitive, so two forms can be
 * compared field by field with `===`.
 */
function formOf(draft: CardDraft) {
  return {
    appId: draft.appId ?? noProject,
    title: draft.title ?? "",
    description: draft.description ?? "",
    status: draft.status ?? "todo",
    priority: draft.priority ?? "medium",
    botName: draft.botName ?? "",
    dueAt: draft.dueAt ? formatLocalTime(draft.dueAt).slice(0, 16) : "",
  };
}

type Form = ReturnType<typeof formOf>;

/**
 * `stored` is the form of the card before the edit and matters only when there is a `taskId`.
 */
function saveCard(taskId: number | undefined, form: Form, stored: Form) {
  // Turns the form back into card fields: no project, a blank bot name and an empty deadline
  // become null. A deadline without a time zone is read as local time, which matches how the form
  // shows it.
  const fields = {
    ...form,
    appId: form.appId || null,
    title: form.title.trim(),
    description: form.description.trim(),
    botName: form.botName.trim() || null,
    dueAt: form.dueAt ? new Date(form.dueAt) : null,
  };
  if (taskId === undefined) return ipcClient.planner.createTask(fields);
  // Compares the form values and not `fields`, where a freshly built `Date` would differ from any
  // other. With the title changed from "Shelves" to "Oak shelves", only `title` is left. The
  // lookup needs `fields` and the form to have the same names.
  const changes = Object.entries(fields).filter(
    ([name]) => form[name as keyof Form] !== stored[name as keyof Form],
  );
  // Fields that are left out are not overwritten, so a status changed elsewhere survives an edit
  // of the title. An edit without changes still sends the `taskId`.
  return ipcClient.planner.updateTask({ taskId, ...Object.fromEntries(changes) });
}

export function CardFormDialog({ draft, ...dialog }: CardFormDialogProps) {
  const { t } = useTranslator("home");
  const isNew = draft.id === undefined;
  const projects = useBoardProjectOptions();
  // Built anew at each render from the current draft, so a save compares with the card as it is
  // now and not as it was when the dialog opened.
  const stored = formOf(draft);
  // Only a new card has a name to be kept under, and it is the same name whichever column the card
  // was started from. An edit passes null, since its starting point is the stored card.
  const [form, change, forget] = useDraft(stored, dialog.open, {
    keptAs: isNew ? "planner-card" : null,
    text: "description",
  });
  // Without `forget`, the next new card would begin with the values of the one just saved.
  const onSaved = () => {
    forget();
    dialog.onOpenChange(false);
  };
  // The form comes in with the call, while the id and the stored values are taken from the render.
  const save = useAction((fields: Form) => saveCard(draft.id, fields, stored), {
    success: isNew ? t("automation.planner.taskCreated") : t("automation.planner.taskUpdated"),
    failure: t("automation.planner.failedSaveTask"),
  });
  const submitLabel = isNew
    ? t("automation.planner.createTask")
    : t("automation.planner.saveChanges");
  // The title is tested after trimming because `saveCard` trims it too: a title of spaces would be
  // sent empty. `onSaved` is passed as `onSuccess`, so a failed save neither closes the dialog nor
  // forgets the input.
  return (
    <FormDialog
      {...dialog}
      title={isNew ? t("automation.planner.addWorkItem") : t("automation.planner.editTask")}
      description={t("automation.planner.captureOutcomeNowProject")}
      submitLabel={save.isPending ? t("automation.planner.saving") : submitLabel}
      canSubmit={form.title.trim() !== ""}
      size="lg"
      isSaving={save.isPending}
      onSubmit={() => save.mutate(form, { onSuccess: onSaved })}
    >
      <Field label={t("automation.planner.title")}>
        <TextField
          autoFocus
          size="lg"
          maxLength={180}
          placeholder={t("automation.planner.eGReviewOnboarding")}
          value={form.title}
          onValueChange={(title) => change({ title })}
        />
      </Field>
      <Field label={<OptionalLabel>{t("automation.planner.notes")}</OptionalLabel>}>
        <TextArea
          placeholder={t("automation.planner.whatDoesDoneLook")}
          value={form.description}
          onChange={({ target }) => change({ description: target.value })}
        />
      </Field>
      <Field label={<OptionalLabel>{t("automation.planner.project")}</OptionalLabel>}>
        <Select
          size="lg"
          placeholder={t("automation.planner.unknownProject")}
          value={form.appId}
          onValueChange={(appId) => change({ appId })}
          options={[{ value: noProject, label: t("automation.planner.noProject") }, ...projects]}
        />
      </Field>
      <div className="grid grid-cols-2 gap-3">
        <Field label={t("automation.planner.statusLabel")}>
          <Select
            size="lg"
            value={form.status}
            onValueChange={(status) => change({ status })}
            options={plannerColumns.map(({ value, label }) => ({ value, label: t(label) }))}
          />
        </Field>
        <Field label={t("automation.planner.priority2")}>
          <Select
            size="lg"
            value={form.priority}
            onValueChange={(priority) => change({ priority })}
            options={priorityOptions(t)}
          />
        </Field>
      </div>
      <Field label={<OptionalLabel>{t("automation.planner.assignedCoworkerBot")}</OptionalLabel>}>
        <TextField
          size="lg"
          placeholder={t("automation.planner.eGWebScout")}
          value={form.botName}
          onValueChange={(botName) => change({ botName })}
        />
      </Field>
      <Field
        label={<OptionalLabel>{t("automation.planner.deadline")}</OptionalLabel>}
        description={t("automation.planner.remindersArriveOneHour")}
      >
        <TextField
          type="datetime-local"
          // Else the year takes six digits, and so the first two of an hour that is typed at once.
          max="9999-12-31T23:59"
          size="lg"
          value={form.dueAt}
          onValueChange={(dueAt) => change({ dueAt })}
        />
      </Field>
    </FormDialog>
  );
}
