import { useState } from "react";
import type { LanguageModel } from "#bridge/contracts/language-model.ts";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { showSuccess } from "#ui/base/toasts/toasts.tsx";
import { FormDialog } from "#ui/kit/form-dialog.tsx";
import { useSaveCustomModel, useServerModels } from "./use-provider-models.ts";

// The browser lets the form through only with both texts, and with whole numbers.
const count = { type: "number", min: 0 };
const fields = [
  {
    name: "apiName",
    label: "Model ID*",
    input: {
      id: "model-id",
      required: true,
      placeholder: "This must match the model expected by the API",
    },
  },
  {
    name: "displayName",
    label: "Name*",
    input: { id: "model-name", required: true, placeholder: "Human-friendly name for the model" },
  },
  {
    name: "description",
    label: "Description",
    input: { id: "description", placeholder: "Optional: Describe the model's capabilities" },
  },
  {
    name: "maxOutputTokens",
    label: "Max Output Tokens",
    input: { id: "max-output-tokens", ...count, placeholder: "Optional: e.g., 4096" },
  },
  {
    name: "contextWindow",
    label: "Context Window",
    input: { id: "context-window", ...count, placeholder: "Optional: e.g., 8192" },
  },
] as const;

const texts = {
  add: {
    title: "Add Custom Model",
    description: "Configure a new language model for the selected provider.",
    submit: "Add Model",
    saving: "Adding...",
    saved: "Custom model created successfully!",
  },
  edit: {
    title: "Edit Custom Model",
    description: "Modify the configuration of the selected language model.",
    submit: "Update Model",
    saving: "Updating...",
    saved: "Custom model updated successfully!",
  },
};

interface CustomModelDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  providerId: string;
  /** Without one the dialog adds a model. */
  model: LanguageModel | undefined;
}

export function CustomModelDialog({ providerId, model, ...dialog }: CustomModelDialogProps) {
  const [values, setValues] = useState({
    apiName: model?.apiName ?? "",
    displayName: model?.displayName ?? "",
    description: model?.description ?? "",
    maxOutputTokens: String(model?.maxOutputTokens ?? ""),
    contextWindow: String(model?.contextWindow ?? ""),
  });
  /** Until the user names the model, its name is its id. */
  const change = (name: keyof typeof values, value: string) => {
    const isUnnamed = name === "apiName" && values.displayName === values.apiName;
    setValues({ ...values, ...(isUnnamed && { displayName: value }), [name]: value });
  };
  const { mutate, isPending } = useSaveCustomModel(providerId, model);
  const offered = useServerModels(providerId, { enabled: dialog.open });
  const { title, description, submit, saving, saved } = model ? texts.edit : texts.add;
  const save = () =>
    mutate(
      {
        ...values,
        description: values.description || undefined,
        maxOutputTokens: Number(values.maxOutputTokens) || undefined,
        contextWindow: Number(values.contextWindow) || undefined,
      },
      {
        onSuccess() {
          showSuccess(saved);
          dialog.onOpenChange(false);
        },
      },
    );
  return (
    <FormDialog
      {...dialog}
      title={title}
      description={description}
      submitLabel={isPending ? saving : submit}
      canSubmit={values.apiName !== "" && values.displayName !== ""}
      isSaving={isPending}
      onSubmit={save}
    >
      <datalist id="server-models">
        {offered.map((id) => (
          <option key={id} value={id} />
        ))}
      </datalist>
      {fields.map(({ name, label, input }) => (
        <Field key={name} label={label} disabled={isPending}>
          <TextField
            {...input}
            id={model ? `edit-${input.id}` : input.id}
            size="lg"
            list={name === "apiName" ? "server-models" : undefined}
            value={values[name]}
            onValueChange={(value) => change(name, value)}
          />
        </Field>
      ))}
    </FormDialog>
  );
}
