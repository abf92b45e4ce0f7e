import type { LanguageModel } from "#bridge/contracts/language-model.ts";
import { modelSelectionKey, withResolvedEffortLevel } from "#bridge/shared/model-effort.ts";
import { currentModel } from "#bridge/shared/models/retired-models.ts";
import type {
  ModelSelection,
  ResolvedModelSelection,
  UserSettings,
} from "#bridge/shared/settings-record.ts";
import { findCuratedModels, listCustomModels, listLanguageModels } from "./lists.ts";

/** Finds a custom model by its id, else the provider's first model of that name. */
export async function findCatalogModel(
  selection: ModelSelection,
): Promise<LanguageModel | undefined> {
  const { provider, name, customModelId } = currentModel(selection);
  const hasName = ({ apiName }: LanguageModel) => apiName === name;
  // The full list comes last: for Google it costs a request, and a turn looks its model up often.
  return (
    listCustomModels(provider).find(({ id }) => id === customModelId) ??
    (await findCuratedModels(provider))?.find(hasName) ??
    (await listLanguageModels({ providerId: provider })).find(hasName)
  );
}

export async function resolveModelSelection({
  model,
  preferredEffortLevel,
}: {
  model: ModelSelection;
  preferredEffortLevel?: string | undefined;
}): Promise<ResolvedModelSelection> {
  const catalogModel = await findCatalogModel(model);
  return withResolvedEffortLevel({
    model: currentModel(model),
    catalogModel,
    preferredEffortLevel,
  });
}

/** The selected model with the effort that the user prefers for it. */
export function resolveSelectedModel({
  selectedModel: model,
  modelEffortPreferences,
}: Pick<
  UserSettings,
  "selectedModel" | "modelEffortPreferences"
>): Promise<ResolvedModelSelection> {
  const preferredEffortLevel = modelEffortPreferences?.[modelSelectionKey(model)];
  return resolveModelSelection({ model, preferredEffortLevel });
}

/** A chat's model keeps its effort, unless the model no longer allows that level. */
export function resolveStoredModelSelection(
  model: ResolvedModelSelection,
): Promise<ResolvedModelSelection> {
  return resolveModelSelection({ model, preferredEffortLevel: model.effortLevel });
}
