import { Button } from "#ui/kit/button.tsx";
import { Select } from "#ui/kit/select.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useLanguageModelProviders } from "#ui/base/data/use-language-model-providers.ts";
import type { ImageModel } from "./use-image-model.ts";

/** Chooses the model that generates images. Its frame and heading are the caller's. */
export function ImageModelPicker({ model }: { model: ImageModel }) {
  const { data: providers = [] } = useLanguageModelProviders();
  return (
    <div className="flex flex-col gap-1">
      <div className="flex gap-2">
        <Select
          aria-label="Image provider"
          placeholder="Select provider"
          className="w-xs shrink-0"
          value={model.provider}
          onValueChange={(provider) => model.change({ provider })}
          options={providers
            .filter(({ generatesImages }) => generatesImages)
            .map(({ id, name: label }) => ({ value: id, label }))}
        />
        <TextField
          aria-label="Image model id"
          placeholder="Model id (e.g. gpt-image-1, gemini-2.5-flash-image)"
          className="min-w-0"
          value={model.typedName}
          onValueChange={(name) => model.change({ name })}
        />
        <Button disabled={!model.canStore} onClick={() => void model.store().catch(() => {})}>
          Save
        </Button>
      </div>
      {model.isStored && (
        <p className="text-small text-2">
          Using {model.provider} / {model.typedName.trim()}
        </p>
      )}
    </div>
  );
}
