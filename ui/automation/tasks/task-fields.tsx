// The part of the form that the page's dialog and the sidebar's have in common.
import { lacksProject, type ScheduledTask } from "#bridge/contracts/task.ts";
import { modelSelectionKey, withResolvedEffortLevel } from "#bridge/shared/model-effort.ts";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { CountField } from "#ui/kit/count-field.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Select } from "#ui/kit/select.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { TileChoice } from "#ui/kit/tile-choice.tsx";
import {
  candidateFromCatalogModel,
  findModelInCatalog,
  useLanguageModelsByProviders,
} from "#ui/base/data/use-language-models.ts";
import { useMcpServers } from "#ui/base/data/use-mcp-servers.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { useDraft } from "#ui/shared/use-draft.ts";
import type { OpenState } from "../use-dialog-subject.ts";
import { noProject } from "../use-projects.ts";
import {
  presetToScheduleMinutes,
  scheduleMinutesToPreset,
  type SchedulePreset,
} from "./schedules.ts";

/**
 * Derived from the hook, so a value added to its result reaches the field components without a
 * second declaration.
 */
export type TaskFormState = ReturnType<typeof useTaskForm>;

/**
 * Gives the form its starting values. Without a task these are empty texts, the manual schedule,
 * no servers, the default model, the default chat project and enabled.
 */
function formOf(task: ScheduledTask | undefined, presets: SchedulePreset[]) {
  // Depends on the presets of the form at hand: 43,200 minutes is a preset in the sidebar, but on
  // the page it is "custom" with "43200" filled in.
  const preset = scheduleMinutesToPreset(presets, task?.scheduleMinutes ?? null);
  // For such a task the project starts as not chosen and enabled starts as on. The page's dialog
  // thus can't be submitted before a project is picked, and saving it then also switches a
  // disabled task on again.
  const asksForProject = task !== undefined && lacksProject(task);
  return {
    title: task?.title ?? "",
    prompt: task?.prompt ?? "",
    preset,
    customMinutes: preset === "custom" ? String(task?.scheduleMinutes) : "",
    mcpServerIds: task?.mcpServerIds ?? [],
    modelSelection: task?.modelSelection ?? null,
    // The sidebar's form has neither.
    projectId: asksForProject ? null : (task?.projectId ?? noProject),
    enabled: asksForProject || (task?.enabled ?? true),
  };
}

export interface TaskDialogProps extends OpenState {
  /**
   * As it is now: a phone or another window may change it while the dialog is open. Without one the dialog
   * creates a task.
   */
  task: ScheduledTask | undefined;
}

interface TaskFormKind {
  presets: SchedulePreset[];
  /** Under this name the form's drafts are kept: the other form lacks a schedule, or the project. */
  keptAs: string;
}

export function useTaskForm({ task, open }: TaskDialogProps, { presets, keptAs }: TaskFormKind) {
  const { t } = useTranslator("home");
  // Only a new task gets a kept draft. For an existing one keptAs is null, so its form starts from
  // the stored values.
  const [form, change, forget] = useDraft(formOf(task, presets), open, {
    keptAs: task ? null : keptAs,
    text: "prompt",
  });
  // The form holds what was typed, and these are the values to send. An empty server list turns
  // back into null, the reverse of what formOf does, so a task stored with null doesn't seem
  // changed when nobody touched its servers.
  const fields = {
    title: form.title.trim(),
    prompt: form.prompt.trim(),
    scheduleMinutes: presetToScheduleMinutes(form.preset, form.customMinutes),
    mcpServerIds: form.mcpServerIds.length > 0 ? form.mcpServerIds : null,
    modelSelection: form.modelSelection,
  };
  // Works on the trimmed texts, so a title of spaces alone counts as missing.
  const isComplete = fields.title !== "" && fields.prompt !== "";
  // Null minutes are right for a manual task and mean a missing or wrong number only for "custom".
  // With "0" typed there is a problem; with the manual preset there is none.
  const lacksMinutes = form.preset === "custom" && fields.scheduleMinutes === null;
  const problem = lacksMinutes ? t("automation.tasks.enterValidNumberMinutes") : undefined;
  // The project and the enabled state aren't among the fields. They stay in the form, and a dialog
  // that wants to send them has to add them itself, as the page's does.
  return { form, change, presets, fields, isComplete, problem, forget };
}

/**
 * Each input passes on only its own field. Going from "custom" to a preset and back therefore
 * keeps the minutes that were typed, although their input is hidden in between.
 */
export function WhatAndWhenFields({ state: { form, change, presets } }: { state: TaskFormState }) {
  const { t } = useTranslator("home");
  return (
    <>
      <Field label={t("automation.tasks.title")}>
        <TextField
          autoFocus
          size="lg"
          placeholder={t("automation.tasks.eGWeeklyProject")}
          value={form.title}
          onValueChange={(title) => change({ title })}
        />
      </Field>
      <Field label={t("automation.tasks.prompt")}>
        <TextArea
          placeholder={t("automation.tasks.whatShouldAgentDo")}
          value={form.prompt}
          onChange={({ target }) => change({ prompt: target.value })}
        />
      </Field>
      <div className="flex flex-col gap-2">
        <TileChoice
          label={t("automation.tasks.schedule")}
          columns={3}
          options={presets.map(({ value, label, description }) => ({
            value,
            label: t(label),
            description: t(description),
          }))}
          value={form.preset}
          onValueChange={(preset) => change({ preset })}
        />
        {form.preset === "custom" && (
          <CountField
            size="lg"
            placeholder="N"
            aria-label={t("automation.tasks.minutesBetweenRuns")}
            trailing={t("automation.tasks.minutes")}
            className="w-menu"
            value={form.customMinutes}
            onValueChange={(customMinutes) => change({ customMinutes })}
          />
        )}
      </div>
    </>
  );
}

export function ModelField({ state: { form, change } }: { state: TaskFormState }) {
  const { t } = useTranslator("home");
  // Until the catalog has loaded the list is empty, which leaves the default entry and, by its
  // placeholder, a model already stored.
  const { data: catalog = {} } = useLanguageModelsByProviders();
  const options = Object.entries(catalog).flatMap(([provider, models]) =>
    models.map((catalogModel) => {
      // The selection put into the form is prepared here for each model. Its effort level is
      // resolved without a preference, so picking a model doesn't carry over the level of the one
      // chosen before.
      const model = candidateFromCatalogModel(provider, catalogModel);
      return {
        catalogModel,
        value: modelSelectionKey(model),
        label: `${provider}: ${catalogModel.displayName || catalogModel.apiName}`,
        selection: withResolvedEffortLevel({
          model,
          catalogModel,
          preferredEffortLevel: undefined,
        }),
      };
    }),
  );
  const chosen = form.modelSelection;
  const chosenModel = chosen && findModelInCatalog(catalog, chosen);
  // Matched by identity and not by key, so this needs findModelInCatalog to return the catalog's
  // own object and not a copy.
  const chosenOption = options.find(({ catalogModel }) => catalogModel === chosenModel);
  // The select needs a value in every case: "default" when nothing is stored, the option's key for
  // a model in the catalog, and otherwise the stored model's own key. Picking "default" matches no
  // catalog option, and so the handler stores null.
  return (
    <Field label={t("automation.tasks.model")}>
      <Select
        size="lg"
        // A stored model that the catalog lacks is still named, and kept until another is chosen.
        placeholder={chosen && `${chosen.provider}: ${chosen.name}`}
        value={chosen ? (chosenOption?.value ?? modelSelectionKey(chosen)) : "default"}
        options={[{ value: "default", label: t("automation.tasks.defaultModel") }, ...options]}
        onValueChange={(key) =>
          change({ modelSelection: options.find(({ value }) => value === key)?.selection ?? null })
        }
      />
    </Field>
  );
}

export function McpServersField({ state: { form, change } }: { state: TaskFormState }) {
  const { t } = useTranslator("home");
  const { data: servers = [] } = useMcpServers();
  // Ids of servers that are no longer listed have no checkbox. They stay in the form and are saved
  // again with the others.
  const ids = form.mcpServerIds;
  // Without servers, or before they have loaded, the whole field is absent, and the ids in the
  // form remain as they are.
  if (servers.length === 0) return null;
  // A disabled server can still be ticked; only its label differs. Ticking adds at the end and
  // unticking removes: with 3 and 5 chosen, ticking 8 gives 3, 5, 8, and unticking 3 then leaves
  // 5, 8. A new array is made each time, so the one in the form isn't altered.
  return (
    <fieldset className="flex flex-col gap-2">
      <legend className="mb-1 font-medium">{t("automation.tasks.toolsMcpServers")}</legend>
      {servers.map(({ id, name, enabled }) => (
        <Checkbox
          key={id}
          label={enabled ? name : t("automation.tasks.disabled", { name })}
          checked={ids.includes(id)}
          onCheckedChange={(isChecked) =>
            change({ mcpServerIds: isChecked ? [...ids, id] : ids.filter((other) => other !== id) })
          }
        />
      ))}
    </fieldset>
  );
}
