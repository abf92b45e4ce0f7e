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
import { ReferenceImages } from "./reference-images.tsx";
import { type ThemeFormProps, ThemeNameFields, ThemePromptField } from "./theme-fields.tsx";
import { useReferenceImages } from "./use-reference-images.ts";

const sources = [
  {
    value: "images",
    label: "Upload Images",
    description: "Use screenshots from your device",
    icon: <ImageUp />,
    running: "Generating prompt...",
    done: "Theme prompt generated successfully",
    hint: 'Upload images and click "Generate" to create a theme prompt.',
  },
  {
    value: "website",
    label: "Website URL",
    description: "Extract design from a live website",
    icon: <Globe />,
    running: "Generating from website...",
    done: "Theme prompt generated from website",
    hint: 'Enter a website URL and click "Generate" to extract a theme.',
  },
] as const;

const modes = [
  {
    value: "inspired",
    label: "Inspired",
    description:
      "Extracts an abstract, reusable design system. Does not replicate the original UI.",
  },
  {
    value: "high-fidelity",
    label: "High Fidelity",
    description: "Recreates the visual system from the image as closely as possible.",
  },
] as const;

/** Lets a model write a theme's prompt from screenshots or from a website. */
export function AiThemeGenerator(form: ThemeFormProps) {
  const [sourceName, setSourceName] = useState<(typeof sources)[number]["value"]>("images");
  const [generationMode, setMode] = useState<(typeof modes)[number]["value"]>("inspired");
  const [url, setUrl] = useState("");
  const [keywords, setKeywords] = useState("");
  const [chosenModel, setModel] = useState<string>();
  const uploads = useReferenceImages();
  const { data: models = [], isLoading } = useQuery({
    queryKey: queryKeys.themeGenerationModelOptions.all,
    queryFn: () => ipcClient.template.getThemeGenerationModelOptions(),
    meta: { showErrorToast: true },
  });

  const fromImages = sourceName === "images";
  const source = sources[fromImages ? 0 : 1];
  const model = (models.find(({ id }) => id === chosenModel) ?? models[0])?.id;
  const hasReference = fromImages ? uploads.images.length > 0 : url.trim() !== "";

  const generation = useMutation({
    mutationFn: async (modelId: string) => {
      const options = { keywords, generationMode, model: modelId };
      const imagePaths = uploads.images.map(({ path }) => path);
      const { prompt } = await (fromImages
        ? ipcClient.template.generateThemePrompt({ imagePaths, ...options })
        : ipcClient.template.generateThemeFromUrl({ url, ...options }));
      form.onChange({ prompt });
      showSuccess(source.done);
    },
    onError: (error) =>
      showError(`Failed to generate theme: ${errorMessage(error) || "Unknown error"}`),
  });

  return (
    <div className="flex flex-col gap-4">
      <ThemeNameFields {...form} placeholder="My AI-Generated Theme" />
      <TileChoice
        label="Reference Source"
        options={sources}
        value={sourceName}
        onValueChange={setSourceName}
      />
      {fromImages ? (
        <ReferenceImages {...uploads} />
      ) : (
        <Field
          label="Website URL"
          description="Enter a website URL to extract its design system"
          disabled={generation.isPending}
        >
          <TextField
            size="lg"
            type="url"
            placeholder="https://example.com"
            value={url}
            onValueChange={setUrl}
          />
        </Field>
      )}
      <Field
        label="Keywords (optional)"
        description="Add keywords or reference designs to guide the generation"
      >
        <TextField
          size="lg"
          placeholder="modern, minimal, dark mode, glassmorphism..."
          value={keywords}
          onValueChange={setKeywords}
        />
      </Field>
      <TileChoice
        label="Generation Mode"
        options={modes}
        value={generationMode}
        onValueChange={setMode}
      />
      {model ? (
        <TileChoice
          label="Model Selection"
          options={models.map(({ id, label }) => ({ value: id, label }))}
          value={model}
          onValueChange={setModel}
        />
      ) : (
        <Absent label="Model Selection">
          {isLoading ? "Loading models..." : "No models available"}
        </Absent>
      )}
      <Button
        size="lg"
        busy={generation.isPending}
        disabled={!model || !hasReference}
        onClick={() => model && generation.mutate(model)}
      >
        {!generation.isPending && <Sparkles />}
        {generation.isPending ? source.running : "Generate Theme Prompt"}
      </Button>
      {form.draft.prompt || generation.isSuccess ? (
        <ThemePromptField
          {...form}
          label="Generated Prompt"
          placeholder="Generated prompt will appear here..."
        />
      ) : (
        <Absent label="Generated Prompt">No prompt generated yet. {source.hint}</Absent>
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
