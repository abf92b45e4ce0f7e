/*
 * Collects a reference, either uploaded screenshots or a website address, with keywords, a mode
 * and a model, and has the host write a theme prompt from them. The result is not kept here: it
 * goes through form.onChange into the owner's draft, from which ThemePromptField shows it for
 * editing and saving. The choices themselves are local state and last only while the component
 * stays mounted.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { Globe, ImageUp, Sparkles } from "lucide-react";
import { type ReactNode, useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Button } from "#ui/kit/button.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { TileChoice } from "#ui/kit/tile-choice.tsx";
import { queryKeys } from "#ui/base/query-keys.ts";
import { showError, showSuccess } from "#ui/base/toasts/toasts.tsx";
import { showOptions } from "#ui/base/translations/options.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { ReferenceImages } from "./reference-images.tsx";
import { type ThemeFormProps, ThemeNameFields, ThemePromptField } from "./theme-fields.tsx";
import { useReferenceImages } from "./use-reference-images.ts";

/**
 * The order counts: AiThemeGenerator picks an entry by position, 0 for images and 1 for the
 * website. Because of "as const" the values stay literal types, from which the type of the
 * selected source is derived.
 */
const sources = [
  {
    value: "images",
    label: phrase("home:shared.themes.uploadImages"),
    description: phrase("home:shared.themes.useScreenshotsFromDevice"),
    icon: <ImageUp />,
    running: phrase("home:shared.themes.generatingPrompt"),
    done: phrase("home:shared.themes.themePromptGeneratedSuccessfully"),
    hint: phrase("home:shared.themes.uploadImagesClickGenerate"),
  },
  {
    value: "website",
    label: phrase("home:shared.themes.websiteUrl"),
    description: phrase("home:shared.themes.extractDesignFromLive"),
    icon: <Globe />,
    running: phrase("home:shared.themes.generatingFromWebsite"),
    done: phrase("home:shared.themes.themePromptGeneratedFrom"),
    hint: phrase("home:shared.themes.enterWebsiteUrlClick"),
  },
] as const;

/**
 * The value of the chosen entry is sent to the host as generationMode, so renaming one here
 * changes the request too.
 */
const modes = [
  {
    value: "inspired",
    label: phrase("home:shared.themes.inspired"),
    description: phrase("home:shared.themes.extractsAbstractReusableDesign"),
  },
  {
    value: "high-fidelity",
    label: phrase("home:shared.themes.highFidelity"),
    description: phrase("home:shared.themes.recreatesVisualSystemFrom"),
  },
] as const;

/** Lets a model write a theme's prompt from screenshots or from a website. */
export function AiThemeGenerator(form: ThemeFormProps) {
  const { t } = useTranslator("home");
  const [sourceName, setSourceName] = useState<(typeof sources)[number]["value"]>("images");
  const [generationMode, setMode] = useState<(typeof modes)[number]["value"]>("inspired");
  // Kept apart from the uploads, so that switching between the two sources loses neither.
  const [url, setUrl] = useState("");
  const [keywords, setKeywords] = useState("");
  // Holds only an explicit choice and stays undefined until there is one; the model really used is
  // worked out below.
  const [chosenModel, setModel] = useState<string>();
  // Called here and not in ReferenceImages, which is unmounted while the website is selected.
  // There, the hook's cleanup would delete the uploaded copies on each switch.
  const uploads = useReferenceImages();
  // While loading and after a failure the list is empty, so the code below needs no check for
  // missing data.
  const { data: models = [], isLoading } = useQuery({
    queryKey: queryKeys.themeGenerationModelOptions.all,
    queryFn: () => ipcClient.template.getThemeGenerationModelOptions(),
    meta: { showErrorToast: true },
  });

  const fromImages = sourceName === "images";
  const source = sources[fromImages ? 0 : 1];
  // A choice counts only while the list contains it. With models "a" and "b", a chosen "b" gives
  // "b", but no choice or a vanished "c" gives "a". An empty list gives undefined, which disables
  // the button and puts a text in place of the model tiles.
  const model = (models.find(({ id }) => id === chosenModel) ?? models[0])?.id;
  // Only the selected source is looked at: uploaded images do not enable the button while the
  // website is selected with an empty address. An address of blanks counts as empty.
  const hasReference = fromImages ? uploads.images.length > 0 : url.trim() !== "";

  const generation = useMutation({
    // The model comes in as an argument because the derived one may be undefined; the button calls
    // mutate only when there is one.
    mutationFn: async (modelId: string) => {
      const options = { keywords, generationMode, model: modelId };
      // The host needs the paths of its own copies; the preview URLs mean something only in this
      // window.
      const imagePaths = uploads.images.map(({ path }) => path);
      const { prompt } = await (fromImages
        ? ipcClient.template.generateThemePrompt({ imagePaths, ...options })
        : ipcClient.template.generateThemeFromUrl({ url, ...options }));
      // Hands over the prompt alone, so name and description stay as typed. A prompt already in
      // the draft, edited or not, is replaced.
      form.onChange({ prompt });
      // This is the source of the render in which the run began, so the toast fits the finished
      // run even if the user has switched meanwhile.
      showSuccess(source.done);
    },
    // An error without a message falls back to a general text, so the toast never ends in an empty
    // reason.
    onError: (error) =>
      showError(
        t("shared.themes.generationFailed", {
          error: errorMessage(error) || t("shared.themes.unknownError"),
        }),
      ),
  });

  return (
    <div className="flex flex-col gap-4">
      <ThemeNameFields {...form} placeholder={t("shared.themes.myAiGeneratedTheme")} />
      <TileChoice
        label={t("shared.themes.referenceSource")}
        options={showOptions(sources, t)}
        value={sourceName}
        onValueChange={setSourceName}
      />
      {fromImages ? (
        <ReferenceImages {...uploads} />
      ) : (
        <Field
          label={t("shared.themes.websiteUrl")}
          description={t("shared.themes.enterWebsiteUrlExtract")}
          disabled={generation.isPending}
        >
          <TextField
            size="lg"
            type="url"
            placeholder={t("shared.themes.httpsExampleCom")}
            value={url}
            onValueChange={setUrl}
          />
        </Field>
      )}
      <Field
        label={t("shared.themes.keywordsOptional")}
        description={t("shared.themes.addKeywordsOrReference")}
      >
        <TextField
          size="lg"
          placeholder={t("shared.themes.modernMinimalDarkMode")}
          value={keywords}
          onValueChange={setKeywords}
        />
      </Field>
      <TileChoice
        label={t("shared.themes.generationMode")}
        options={showOptions(modes, t)}
        value={generationMode}
        onValueChange={setMode}
      />
      {model ? (
        <TileChoice
          label={t("shared.themes.modelSelection")}
          options={models.map(({ id, label }) => ({ value: id, label }))}
          value={model}
          onValueChange={setModel}
        />
      ) : (
        <Absent label={t("shared.themes.modelSelection")}>
          {isLoading ? t("shared.themes.loadingModels") : t("shared.themes.noModelsAvailable")}
        </Absent>
      )}
      <Button
        size="lg"
        busy={generation.isPending}
        disabled={!model || !hasReference}
        onClick={() => model && generation.mutate(model)}
      >
        {!generation.isPending && <Sparkles />}
        {generation.isPending ? t(source.running) : t("shared.themes.generateThemePrompt")}
      </Button>
      {form.draft.prompt || generation.isSuccess ? (
        <ThemePromptField
          {...form}
          label={t("shared.themes.generatedPrompt")}
          placeholder={t("shared.themes.generatedPromptAppearHere")}
        />
      ) : (
        <Absent label={t("shared.themes.generatedPrompt")}>
          {t("shared.themes.noPromptGeneratedYet", { hint: source.hint })}
        </Absent>
      )}
    </div>
  );
}

/** Stands where a field has nothing to show. */
function Absent({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1">
      <span className="font-medium">{label}</span>
      <p className="rounded-2 border bg-sunken px-2.5 py-2 text-small text-2">{children}</p>
    </div>
  );
}
