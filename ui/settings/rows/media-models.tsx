import { ImageModelPicker } from "#ui/shared/image-generation/image-model-picker.tsx";
import { useImageModel } from "#ui/shared/image-generation/use-image-model.ts";
import { RowWarning, SelectRow } from "./controls.tsx";
import { useSettingWriter } from "./use-setting-writer.ts";

export function ImageModelSetting() {
  const model = useImageModel();
  return (
    <div className="flex flex-col gap-2 border-b py-3">
      <div>
        <h3 className="font-medium">Image Model</h3>
        <p className="mt-px text-small text-2">
          Model used by the agent's generate_image tool and the Generate Image dialog.
        </p>
      </div>
      <ImageModelPicker model={model} />
      <p className="text-small text-3">
        Any configured provider works, including a custom OpenAI-compatible provider pointed at a
        local image server.
      </p>
    </div>
  );
}

const veoVideoModels = [
  { value: "veo-3.1-generate-preview", label: "Veo 3.1 (veo-3.1-generate-preview)" },
  { value: "veo-3.1-fast-generate-preview", label: "Veo 3.1 Fast (veo-3.1-fast-generate-preview)" },
  { value: "veo-3.1-generate", label: "Veo 3.1 (veo-3.1-generate)" },
  { value: "veo-2.0-generate-001", label: "Veo 2.0 (veo-2.0-generate-001)" },
];

export function VideoModelSetting() {
  const { settings, write } = useSettingWriter();
  const stored = settings?.selectedVideoModel;
  const chosen = veoVideoModels.find(
    ({ value }) => stored?.provider === "google" && value === stored.name,
  );
  return (
    <SelectRow
      id="video-model"
      label="Video Model"
      description={
        <>
          Model used by the agent's generate_video tool.
          {stored && !chosen && (
            <RowWarning>"{stored.name}" isn't a video model — choose a Veo model above.</RowWarning>
          )}
          <p className="mt-1 text-3">
            Video generation uses Google's dedicated Veo endpoint; chat models like gemini-*-flash
            aren't supported.
          </p>
        </>
      }
      placeholder="Select a Veo model"
      value={chosen?.value ?? null}
      options={veoVideoModels}
      onChange={(name) => write({ selectedVideoModel: { provider: "google", name } })}
    />
  );
}
