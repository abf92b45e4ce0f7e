import { useState } from "react";
import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import {
  CUSTOM_PROVIDER_ID_PREFIX,
  customProviderPatterns,
} from "#bridge/shared/models/providers.ts";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { FormDialog } from "#ui/kit/form-dialog.tsx";
import { useCustomProviderMutations } from "./use-custom-provider-mutations.ts";

const fields = [
  {
    id: "id",
    label: "Provider ID",
    placeholder: "E.g., my-provider",
    help: "A unique identifier for this provider (no spaces).",
    input: { pattern: customProviderPatterns.id, title: "No spaces, please." },
  },
  {
    id: "name",
    label: "Display Name",
    placeholder: "E.g., My Provider",
    help: "The name that will be displayed in the UI.",
    input: {},
  },
  {
    id: "apiBaseUrl",
    label: "API Base URL",
    placeholder: "E.g., https://api.example.com/v1",
    help: "The base URL for the API endpoint.",
    input: {
      pattern: customProviderPatterns.apiBaseUrl,
      title: "It begins with http:// or https://",
    },
  },
  {
    id: "envVarName",
    label: "Environment Variable (Optional)",
    placeholder: "E.g., MY_PROVIDER_API_KEY",
    help: "Environment variable name for the API key.",
    input: {},
  },
] as const;

const texts = {
  add: {
    title: "Add Custom Provider",
    description: "Connect to a custom language model provider API.",
    submit: "Add Provider",
    saving: "Adding...",
  },
  edit: {
    title: "Edit Custom Provider",
    description: "Update your custom language model provider configuration.",
    submit: "Update Provider",
    saving: "Updating...",
  },
};

interface CustomProviderDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Without one the dialog adds a provider. */
  editingProvider: LanguageModelProvider | undefined;
}

export function CustomProviderDialog({ editingProvider, ...dialog }: CustomProviderDialogProps) {
  const [values, setValues] = useState({
    id: editingProvider?.id.replace(CUSTOM_PROVIDER_ID_PREFIX, "") ?? "",
    name: editingProvider?.name ?? "",
    apiBaseUrl: editingProvider?.apiBaseUrl ?? "",
    envVarName: editingProvider?.envVarName ?? "",
  });
  const { createProvider, editProvider } = useCustomProviderMutations();
  const { mutate, isPending, error } = editingProvider ? editProvider : createProvider;
  const { title, description, submit, saving } = editingProvider ? texts.edit : texts.add;
  return (
    <FormDialog
      {...dialog}
      title={title}
      description={description}
      submitLabel={isPending ? saving : submit}
      canSubmit={values.id !== "" && values.name !== "" && values.apiBaseUrl !== ""}
      isSaving={isPending}
      onSubmit={() => mutate(values, { onSuccess: () => dialog.onOpenChange(false) })}
    >
      {fields.map(({ id, label, placeholder, help, input }) => (
        <Field
          key={id}
          label={label}
          description={help}
          disabled={isPending || (id === "id" && editingProvider !== undefined)}
        >
          <TextField
            {...input}
            id={id}
            size="lg"
            required={id !== "envVarName"}
            placeholder={placeholder}
            value={values[id]}
            onValueChange={(value) => setValues({ ...values, [id]: value })}
          />
        </Field>
      ))}
      {error && (
        <p role="alert" className="text-small text-danger">
          {error.message}
        </p>
      )}
    </FormDialog>
  );
}
