import { z } from "zod";
import { currentModel } from "./models/retired-models.ts";
import {
  effortLevelSchema,
  type ModelSelection,
  type ResolvedModelSelection,
} from "./settings-record.ts";

/** The reasoning efforts that a model can be asked for. */
export const effortSettingsSchema = z
  .object({
    defaultEffortLevel: effortLevelSchema,
    possibleEffortLevels: z
      .array(effortLevelSchema)
      .min(1)
      .refine((levels) => new Set(levels).size === levels.length, "Effort levels must be unique"),
  })
  .refine(
    ({ defaultEffortLevel, possibleEffortLevels }) =>
      possibleEffortLevels.includes(defaultEffortLevel),
    "Default effort level must be included in possible levels",
  );
export type EffortSettings = z.infer<typeof effortSettingsSchema>;

const DEFAULT_EFFORT_SETTINGS: EffortSettings = {
  defaultEffortLevel: "medium",
  possibleEffortLevels: ["low", "medium", "high"],
};

export function effortSettingsOf(
  model: { effortSettings?: EffortSettings } | undefined,
): EffortSettings {
  return model?.effortSettings ?? DEFAULT_EFFORT_SETTINGS;
}

/**
 * Tells models apart, and is where the settings keep the effort that the user prefers for one. A stored
 * selection that its provider has switched off has the key of the model that is used in its place.
 */
export function modelSelectionKey(model: ModelSelection): string {
  const { provider, name, customModelId } = currentModel(model);
  return JSON.stringify([provider, name, customModelId ?? null]);
}

interface EffortChoice {
  model: ModelSelection;
  /** What is known of the model. */
  catalogModel: { apiName: string; effortSettings?: EffortSettings } | undefined;
  preferredEffortLevel: string | undefined;
}

/**
 * The model with the preferred effort, unless it is known to have other levels. A custom model has the
 * name of now, which may be another than when it was selected.
 */
export function withResolvedEffortLevel(choice: EffortChoice): ResolvedModelSelection {
  const { model, catalogModel, preferredEffortLevel: preferred } = choice;
  const { defaultEffortLevel, possibleEffortLevels } = effortSettingsOf(catalogModel);
  const isPossible = !catalogModel || possibleEffortLevels.includes(preferred ?? "");
  const name = catalogModel?.apiName ?? model.name;
  return { ...model, name, effortLevel: (isPossible && preferred) || defaultEffortLevel };
}
