/*
 * Shows a provider list, a field for the model's name and a save button. It keeps no state of its
 * own: each change goes to the model object from the caller and comes back through its fields. A
 * caller that holds the same object, as the image dialog does, can therefore also store a choice
 * that has not been saved here.
 */
import { Button } from "#ui/kit/button.tsx";
import { Select } from "#ui/kit/select.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useLanguageModelProviders } from "#ui/base/data/use-language-model-providers.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { ImageModel } from "./use-image-model.ts";

/** Chooses the model that generates images. Its frame and heading are the caller's. */
export function ImageModelPicker({ model }: { model: ImageModel }) {
  const { t } = useTranslator("home");
  // Empty until the providers have loaded. Of these, only the ones that generate images are
  // offered below.
  const { data: providers = [] } = useLanguageModelProviders();
  // The save button drops a rejection from store, so that it does not end up as an unhandled one.
  // The name is trimmed only for the line that says what is in use.
  return (
    <div className="flex flex-col gap-1">
      <div className="flex gap-2">
        <Select
          aria-label={t("shared.imageGeneration.imageProvider")}
          placeholder={t("shared.imageGeneration.selectProvider")}
          className="w-xs shrink-0"
          value={model.provider}
          onValueChange={(provider) => model.change({ provider })}
          options={providers
            .filter(({ generatesImages }) => generatesImages)
            .map(({ id, name: label }) => ({ value: id, label }))}
        />
        <TextField
          aria-label={t("shared.imageGeneration.imageModelId")}
          placeholder={t("shared.imageGeneration.modelIdEG")}
          className="min-w-0"
          value={model.typedName}
          onValueChange={(name) => model.change({ name })}
        />
        <Button disabled={!model.canStore} onClick={() => void model.store().catch(() => {})}>
          {t("common:save")}
        </Button>
      </div>
      {model.isStored && (
        <p className="text-small text-2">
          {t("shared.imageGeneration.using", {
            provider: model.provider ?? "",
            typedName: model.typedName.trim(),
          })}
        </p>
      )}
    </div>
  );
}
