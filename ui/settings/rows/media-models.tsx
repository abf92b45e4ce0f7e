/*
 * Renders two settings rows that pick the models for image and video generation. The image row
 * passes the state from useImageModel on to its picker and stores nothing itself. The video row
 * reads selectedVideoModel, matches it against a fixed list of Veo models, and writes a choice
 * back through the setting writer.
 */
import { ImageModelPicker } from "#ui/shared/image-generation/image-model-picker.tsx";
import { useImageModel } from "#ui/shared/image-generation/use-image-model.ts";
import { useTranslator, verbatim } from "#ui/base/translations/translator.ts";
import { RowWarning, SelectRow } from "./controls.tsx";
import { useSettingWriter } from "./use-setting-writer.ts";

export function ImageModelSetting() {
  const { t } = useTranslator("settings");
  const model = useImageModel();
  return (
    <div className="flex flex-col gap-2 border-b py-3">
      <div>
        <h3 className="font-medium">{t("rows.imageModel")}</h3>
        <p className="mt-px text-small text-2">{t("rows.modelUsedByAgents")}</p>
      </div>
      <ImageModelPicker model={model} />
      <p className="text-small text-3">{t("rows.anyConfiguredProviderWorks")}</p>
    </div>
  );
}

/**
 * The values are the names that get stored, so a setting that holds a value removed from here
 * would match nothing and show the warning.
 */
const veoVideoModels = [
  { value: "veo-3.1-generate-preview", label: verbatim("Veo 3.1 (veo-3.1-generate-preview)") },
  {
    value: "veo-3.1-fast-generate-preview",
    label: verbatim("Veo 3.1 Fast (veo-3.1-fast-generate-preview)"),
  },
  { value: "veo-3.1-generate", label: verbatim("Veo 3.1 (veo-3.1-generate)") },
  { value: "veo-2.0-generate-001", label: verbatim("Veo 2.0 (veo-2.0-generate-001)") },
];

export function VideoModelSetting() {
  const { t } = useTranslator("settings");
  const { settings, write } = useSettingWriter();
  const stored = settings?.selectedVideoModel;
  // Both provider and name have to match. A stored { provider: "openai", name:
  // "veo-2.0-generate-001" } finds nothing, so the select gets null and the warning names the
  // stored model. With nothing stored there is no match either, but no warning.
  const chosen = veoVideoModels.find(
    ({ value }) => stored?.provider === "google" && value === stored.name,
  );
  return (
    <SelectRow
      id="video-model"
      label={t("rows.videoModel")}
      description={
        <>
          {t("rows.modelUsedByAgentsGenerate")}
          {stored && !chosen && (
            <RowWarning>{t("rows.isntVideoModelChoose", { name: stored.name })}</RowWarning>
          )}
          <p className="mt-1 text-3">{t("rows.videoGenerationUsesGoogles")}</p>
        </>
      }
      placeholder={t("rows.selectVeoModel")}
      value={chosen?.value ?? null}
      options={veoVideoModels}
      onChange={(name) => write({ selectedVideoModel: { provider: "google", name } })}
    />
  );
}
