// The part of the form that the page's dialog and the sidebar's have in common.
import { useState } from "react";
import type { ScheduledTask } from "#bridge/contracts/task.ts";
import { modelSelectionKey, withResolvedEffortLevel } from "#bridge/shared/model-effort.ts";
import { Checkbox } from "#ui/kit/checkbox.tsx";
import { Field } from "#ui/kit/field.tsx";
import { Select } from "#ui/kit/select.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { TileChoice } from "#ui/kit/tile-choice.tsx";
import { useLanguageModelsByProviders } from "#ui/base/data/use-language-models.ts";
import { useMcpServers } from "#ui/base/data/use-mcp-servers.ts";
import {
  presetToScheduleMinutes,
  scheduleMinutesToPreset,
  type SchedulePreset,
} from "./schedules.ts";

export type TaskFormState = ReturnType<typeof useTaskForm>;

export function useTaskForm(task: ScheduledTask | undefined, presets: SchedulePreset[]) {
  const [form, setForm] = useState(() => {
    const preset = scheduleMinutesToPreset(presets, task?.scheduleMinutes ?? null);
    return {
      title: task?.title ?? "",
      prompt: task?.prompt ?? "",
      preset,
      customMinutes: preset === "custom" ? String(task?.scheduleMinutes) : "",
      mcpServerIds: task?.mcpServerIds ?? [],
      modelSelection: task?.modelSelection ?? null,
    };
  });
  const fields = {
    title: form.title.trim(),
    prompt: form.prompt.trim(),
    scheduleMinutes: presetToScheduleMinutes(form.preset, form.customMinutes),
    mcpServerIds: form.mcpServerIds.length > 0 ? form.mcpServerIds : null,
    modelSelection: form.modelSelection,
  };
  const isComplete = fields.title !== "" && fields.prompt !== "";
  const lacksMinutes = form.preset === "custom" && fields.scheduleMinutes === null;
  const problem = lacksMinutes
    ? "Enter a valid number of minutes for the custom schedule"
    : undefined;
  const change = (changes: Partial<typeof form>) => setForm((last) => ({ ...last, ...changes }));
  return { form, change, presets, fields, isComplete, problem };
}

export function WhatAndWhenFields({ state: { form, change, presets } }: { state: TaskFormState }) {
  return (
    <>
      <Field label="Title">
        <TextField
          autoFocus
          size="lg"
          placeholder="e.g. Weekly project summary"
          value={form.title}
          onValueChange={(title) => change({ title })}
        />
      </Field>
      <Field label="Prompt">
        <TextArea
          placeholder="What should the agent do?"
          value={form.prompt}
          onChange={({ target }) => change({ prompt: target.value })}
        />
      </Field>
      <div className="flex flex-col gap-2">
        <TileChoice
          label="Schedule"
          columns={3}
          options={presets}
          value={form.preset}
          onValueChange={(preset) => change({ preset })}
        />
        {form.preset === "custom" && (
          <TextField
            type="number"
            size="lg"
            min={1}
            placeholder="N"
            aria-label="Minutes between runs"
            trailing="minutes"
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
  const { data: catalog = {} } = useLanguageModelsByProviders();
  const options = Object.entries(catalog).flatMap(([provider, models]) =>
    models.map((catalogModel) => {
      const model = { provider, name: catalogModel.apiName };
      return {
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
  return (
    <Field label="Model">
      <Select
        size="lg"
        // A stored model that the catalog lacks is still named, and kept until another is chosen.
        placeholder={chosen && `${chosen.provider}: ${chosen.name}`}
        value={chosen ? modelSelectionKey(chosen) : "default"}
        options={[{ value: "default", label: "Default model" }, ...options]}
        onValueChange={(key) =>
          change({ modelSelection: options.find(({ value }) => value === key)?.selection ?? null })
        }
      />
    </Field>
  );
}

export function McpServersField({ state: { form, change } }: { state: TaskFormState }) {
  const { data: servers = [] } = useMcpServers();
  const ids = form.mcpServerIds;
  if (servers.length === 0) return null;
  return (
    <fieldset className="flex flex-col gap-2">
      <legend className="mb-1 font-medium">Tools (MCP servers)</legend>
      {servers.map(({ id, name, enabled }) => (
        <Checkbox
          key={id}
          label={enabled ? name : `${name} (disabled)`}
          checked={ids.includes(id)}
          onCheckedChange={(isChecked) =>
            change({ mcpServerIds: isChecked ? [...ids, id] : ids.filter((other) => other !== id) })
          }
        />
      ))}
    </fieldset>
  );
}
