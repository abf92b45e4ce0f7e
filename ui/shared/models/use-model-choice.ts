/*
 * Works out which model a picker shows and stores a new choice. The shown model comes from the
 * chat, then the settings, then the fallback, and its effort level is resolved on top.
 * `selectModel` writes back to the chat or the settings, and the next render reads the result from
 * there.
 */
import type { LanguageModel } from "#bridge/contracts/language-model.ts";
import { modelSelectionKey, withResolvedEffortLevel } from "#bridge/shared/model-effort.ts";
import { currentModel } from "#bridge/shared/models/retired-models.ts";
import type { ModelSelection, UserSettings } from "#bridge/shared/settings-record.ts";
import { useChatModeSelection } from "#ui/base/data/use-chat-mode-selection.ts";
import {
  findModelInCatalog,
  useLanguageModelsByProviders,
} from "#ui/base/data/use-language-models.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { getTelemetry } from "#ui/base/telemetry/telemetry.ts";

/** The settings that hold a model selection. */
export type ModelSettingKey = "selectedModel" | "routerModel";

export interface ModelOption {
  model: ModelSelection;
  /** Local models have none. */
  catalogModel: LanguageModel | undefined;
}

export type ModelChoice = ReturnType<typeof useModelChoice>;

const fallbackSelection: ModelSelection = { provider: "auto", name: "auto" };

/** The model that a picker shows, and where its choice goes: to a started chat, else to the settings. */
export function useModelChoice(settingKey: ModelSettingKey, chatId: number | null) {
  const { settings, updateSettings, changeSettings } = useSettings();
  // Only the default model can belong to a chat; for "routerModel" the chat id is dropped, so the
  // settings alone count.
  const isDefaultModel = settingKey === "selectedModel";
  const { chat, isLoading, setChatSelection } = useChatModeSelection(
    isDefaultModel ? chatId : null,
  );
  const { data: catalog } = useLanguageModelsByProviders();

  // A level that is passed in goes before the one remembered for this model.
  const resolve = (option: ModelOption, effortLevel?: string) =>
    withResolvedEffortLevel({
      ...option,
      preferredEffortLevel:
        effortLevel ?? settings?.modelEffortPreferences?.[modelSelectionKey(option.model)],
    });

  const model = currentModel(chat?.modelSelection ?? settings?.[settingKey] ?? fallbackSelection);
  const catalogModel = findModelInCatalog(catalog, model);
  const current = resolve({ model, catalogModel }, chat?.modelSelection?.effortLevel);
  // Effort plays no part: the same model at another level is still the current one.
  const isCurrent = ({ provider, name }: ModelSelection) =>
    provider === current.provider && name === current.name;

  /** An effort level that is given is remembered for this model. */
  async function selectModel(option: ModelOption, effortLevel?: string): Promise<void> {
    // Until both are loaded it is unknown whether the choice belongs to the chat or the settings,
    // so it is dropped.
    if (!settings || isLoading) return;
    if (!isDefaultModel) {
      // No effort level is stored on this path, even when one is given.
      await updateSettings({ [settingKey]: option.model });
      return;
    }
    getTelemetry().capture("model-picker:select");
    const resolved = resolve(option, effortLevel);
    // A function of the settings, so that the new entry is merged into the preferences
    // `changeSettings` hands it and other models keep theirs. Without a given level it changes
    // nothing.
    const preferences = ({ modelEffortPreferences }: UserSettings) =>
      effortLevel === undefined
        ? {}
        : {
            modelEffortPreferences: {
              ...modelEffortPreferences,
              [modelSelectionKey(option.model)]: resolved.effortLevel,
            },
          };
    // A chat with neither a selection nor messages has not started, so its choice becomes the
    // default in the settings.
    if (chat && (chat.modelSelection || chat.messages.length > 0)) {
      await Promise.all([
        setChatSelection({ modelSelection: resolved }),
        effortLevel !== undefined && changeSettings(preferences),
      ]);
    } else {
      await changeSettings((stored) => ({ selectedModel: option.model, ...preferences(stored) }));
    }
  }

  return {
    hasSettings: settings !== null,
    isChatLoading: isLoading,
    current,
    currentCatalogModel: catalogModel,
    isCurrent,
    // The current model must use `current`, as the chat may hold a level that differs from the
    // remembered one.
    effortOf: (option: ModelOption) =>
      (isCurrent(option.model) ? current : resolve(option)).effortLevel,
    selectModel,
  };
}
