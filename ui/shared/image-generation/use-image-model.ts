import { useState } from "react";
import { modelSelectionKey } from "#bridge/shared/model-effort.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { phrase } from "#ui/base/translations/translator.ts";

interface TypedModel {
  /** The key of the stored model that the user began to change. */
  storedKey: string | undefined;
  provider: string | null;
  name: string;
}

export type ImageModel = ReturnType<typeof useImageModel>;

/** The stored model for images, and the one that the user chooses in its place. */
export function useImageModel() {
  const { settings, updateSettings } = useSettings();
  const stored = settings?.selectedImageModel;
  const storedKey = stored && modelSelectionKey(stored);
  const [typed, setTyped] = useState<TypedModel>();
  // What was typed ends when the stored model arrives or changes.
  const shown =
    typed?.storedKey === storedKey && typed
      ? typed
      : { storedKey, provider: stored?.provider ?? null, name: stored?.name ?? "" };
  const provider = shown.provider;
  const name = shown.name.trim();
  const isStored = stored?.provider === provider && stored.name === name;
  const isEmpty = !provider && !name;
  const hasGateway = Boolean(settings?.providerSettings.auto?.apiKey?.value);

  const problem = () => {
    if (!settings || isStored || (isEmpty && hasGateway)) return null;
    if (isEmpty) return phrase("home:shared.imageGeneration.chooseImageModel");
    if (!provider) return phrase("home:shared.imageGeneration.selectImageModelsProvider");
    return name ? null : phrase("home:shared.imageGeneration.enterImageModelsId");
  };

  return {
    provider,
    typedName: shown.name,
    isStored,
    canStore: Boolean(provider && name && !isStored),
    /** Why no image can be made with it. Without a model the gateway makes them. */
    problem: problem(),
    change: (change: Partial<Pick<TypedModel, "provider" | "name">>) =>
      setTyped({ ...shown, ...change }),
    /** Rejects, after a toast, when it could not be stored. */
    store: async () => {
      if (provider && name && !isStored)
        await updateSettings({ selectedImageModel: { provider, name } });
    },
  };
}
