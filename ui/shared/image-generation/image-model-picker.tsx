import { useState } from "react";
import { modelSelectionKey } from "#bridge/shared/model-effort.ts";
import type { ModelSelection } from "#bridge/shared/settings-record.ts";
import { Button } from "#ui/kit/button.tsx";
import { Select } from "#ui/kit/select.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useLanguageModelProviders } from "#ui/base/data/use-language-model-providers.ts";
import { useSettings } from "#ui/base/data/use-settings.ts";

/** Chooses the model that generates images. Its frame and heading are the caller's. */
export function ImageModelPicker() {
  const saved = useSettings().settings?.selectedImageModel;
  // The form starts over when the stored model arrives or changes.
  return <ImageModelForm key={saved && modelSelectionKey(saved)} saved={saved} />;
}

function ImageModelForm({ saved }: { saved: ModelSelection | undefined }) {
  const { data: providers = [] } = useLanguageModelProviders();
  const { updateSettings } = useSettings();
  const [provider, setProvider] = useState(saved?.provider ?? null);
  const [typedName, setName] = useState(saved?.name ?? "");
  const name = typedName.trim();
  const isSaved = saved?.provider === provider && saved.name === name;

  return (
    <div className="flex flex-col gap-1">
      <div className="flex gap-2">
        <Select
          aria-label="Image provider"
          placeholder="Select provider"
          className="w-xs shrink-0"
          value={provider}
          onValueChange={setProvider}
          options={providers
            .filter(({ generatesImages }) => generatesImages)
            .map(({ id, name: label }) => ({ value: id, label }))}
        />
        <TextField
          aria-label="Image model id"
          placeholder="Model id (e.g. gpt-image-1, gemini-2.5-flash-image)"
          className="min-w-0"
          value={typedName}
          onValueChange={setName}
        />
        <Button
          disabled={!provider || !name || isSaved}
          onClick={() => {
            if (provider)
              updateSettings({ selectedImageModel: { provider, name } }).catch(() => {});
          }}
        >
          Save
        </Button>
      </div>
      {isSaved && (
        <p className="text-small text-2">
          Using {provider} / {name}
        </p>
      )}
    </div>
  );
}
