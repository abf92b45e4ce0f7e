/*
 * Reads and changes the models of one provider over IPC. One query gives the models the app lists,
 * another the ids that the provider's server offers as suggestions. Saving is more than a single
 * request: it may also rewrite the default model in the settings, and the mutation counts as done
 * only after both.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import type { CustomModelInput, LanguageModel } from "#bridge/contracts/language-model.ts";
import { isCustomProviderId } from "#bridge/shared/models/providers.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useLanguageModelProviders } from "#ui/base/data/use-language-model-providers.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

export function useProviderModels(providerId: string) {
  return useQuery({
    queryKey: queryKeys.languageModels.forProvider({ providerId }),
    queryFn: () => ipcClient.languageModel.getModels({ providerId }),
  });
}

/** What the server of the user's own provider offers. */
export function useServerModels(providerId: string, { enabled }: { enabled: boolean }): string[] {
  // The empty default covers a query that is off, still loading or failed, so callers can always
  // map over the result. Only custom providers are asked, whatever the caller's flag says.
  const { data = [] } = useQuery({
    queryKey: queryKeys.languageModels.onServer({ providerId }),
    queryFn: () => ipcClient.languageModel.listServerModels({ providerId }),
    enabled: enabled && isCustomProviderId(providerId),
  });
  return data;
}

/**
 * Adds a model, or replaces `edited`. The default model follows a change of its API name, and
 * becomes the new one where it could not be called.
 */
export function useSaveCustomModel(providerId: string, edited: LanguageModel | undefined) {
  const { t } = useTranslator("settings");
  const { settings, updateSettings } = useSettings();
  const { isSelectedModelSetup } = useLanguageModelProviders();
  return useMutation({
    async mutationFn(model: Omit<CustomModelInput, "providerId" | "id">) {
      // Comes before the settings, so the default never moves to a model that could not be saved.
      // Without an `id` the model is a new one.
      await ipcClient.languageModel.createCustomModel({ ...model, providerId, id: edited?.id });
      const selected = settings?.selectedModel;
      // The provider has to match as well, since two providers can have models of the same API
      // name. Without a selected model the first comparison already fails.
      const isEdited = selected?.provider === providerId && selected.name === edited?.apiName;
      // Goes on in two cases: the edited model is the default, or a new one is added while the
      // selected model isn't set up. Editing some other model ends here.
      if (!isEdited && (edited || isSelectedModelSetup())) return;
      // An edited default keeps its other properties and only changes its name: `a` renamed to `b`
      // stays with the same provider. For a new model the selection starts afresh.
      const kept = isEdited ? selected : { provider: providerId };
      await updateSettings({ selectedModel: { ...kept, name: model.apiName } }).catch(
        (cause: unknown) => {
          // The toast shows this translated message, and the original error stays available as
          // `cause`.
          throw new Error(t("models.failedUpdateSettings"), { cause });
        },
      );
    },
    onError: (error) => showError(error.message),
  });
}

export function useDeleteCustomModel(providerId: string) {
  return useMutation({
    mutationFn: ({ id, apiName }: LanguageModel) =>
      ipcClient.languageModel.deleteModel({ id, providerId, modelApiName: apiName }),
    meta: { showErrorToast: true },
  });
}
