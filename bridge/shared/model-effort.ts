import type { EffortSettings, LanguageModel } from "#bridge/contracts/language-model.ts";
import type { ModelSelection, ResolvedModelSelection } from "#bridge/shared/settings-record.ts";

const defaultEffortSettings: EffortSettings = {
  defaultEffortLevel: "medium",
  possibleEffortLevels: ["low", "medium", "high"],
};

/** Under this key the settings keep the effort that the user prefers for a model. */
export function modelSelectionKey({ provider, name, customModelId }: ModelSelection): string {
  return JSON.stringify([provider, name, customModelId ?? null]);
}

interface EffortChoice {
  model: ModelSelection;
  /** What is known of the model. */
  catalogModel: LanguageModel | undefined;
  preferredEffortLevel: string | undefined;
}

/** The model with the preferred effort, unless it is known to have other levels. */
export function withResolvedEffortLevel(choice: EffortChoice): ResolvedModelSelection {
  const { model, catalogModel, preferredEffortLevel: preferred } = choice;
  const { defaultEffortLevel, possibleEffortLevels } =
    catalogModel?.effortSettings ?? defaultEffortSettings;
  const isPossible = !catalogModel || possibleEffortLevels.includes(preferred ?? "");
  return { ...model, effortLevel: (isPossible && preferred) || defaultEffortLevel };
}
