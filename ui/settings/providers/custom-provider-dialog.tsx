/*
 * Shows one dialog for both adding and editing a custom provider; whether `editingProvider` is
 * given decides the texts, the start values and the mutation. A table describes the inputs, and
 * the dialog maps over it, so what is typed into an input lands in the form value of the same id.
 * Submitting hands all values to the chosen mutation, whose error appears below the fields.
 */
import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import {
  CUSTOM_PROVIDER_ID_PREFIX,
  customProviderPatterns,
} from "#bridge/shared/models/providers.ts";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { FormDialog } from "#ui/kit/form-dialog.tsx";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { useForm } from "#ui/shared/use-form.ts";
import { useCustomProviderMutations } from "./use-custom-provider-mutations.ts";

interface ProviderField {
  /**
   * These are also the keys of the form values, so a new field needs a start value in the dialog
   * as well.
   */
  id: "id" | "name" | "apiBaseUrl" | "envVarName";
  label: Phrase;
  placeholder: Phrase;
  help: Phrase;
  /**
   * The browser matches a pattern against the whole text and skips it for an empty one, which
   * `required` has to catch.
   */
  pattern?: string;
  /** What the browser says when the text does not fit the pattern. */
  rule?: Phrase;
}

/**
 * Holds phrases, not finished text: the table is built once, when the module loads, while `t`
 * translates at each render. Its order is the order on screen.
 */
const fields: readonly ProviderField[] = [
  {
    id: "id",
    label: phrase("settings:providers.providerId"),
    placeholder: phrase("settings:providers.eGMyProvider"),
    help: phrase("settings:providers.uniqueIdentifierProviderNo"),
    pattern: customProviderPatterns.id,
    rule: phrase("settings:providers.noSpacesPlease"),
  },
  {
    id: "name",
    label: phrase("settings:providers.displayName"),
    placeholder: phrase("settings:providers.eGMyProvider2"),
    help: phrase("settings:providers.nameDisplayedInUi"),
  },
  {
    id: "apiBaseUrl",
    label: phrase("settings:providers.apiBaseUrl"),
    placeholder: phrase("settings:providers.eGHttpsApi"),
    help: phrase("settings:providers.baseUrlApiEndpoint"),
    pattern: customProviderPatterns.apiBaseUrl,
    rule: phrase("settings:providers.beginsWithHttpOr"),
  },
  {
    id: "envVarName",
    label: phrase("settings:providers.environmentVariableOptional"),
    placeholder: phrase("settings:providers.eGMyProviderApi"),
    help: phrase("settings:providers.environmentVariableNameApi"),
  },
];

/**
 * Both sets have the same keys, so the dialog picks one and needs no further cases.
 */
const texts = {
  add: {
    title: phrase("settings:providers.addCustomProvider"),
    description: phrase("settings:providers.connectCustomLanguageModel"),
    submit: phrase("settings:providers.addProvider"),
    saving: phrase("settings:providers.adding"),
  },
  edit: {
    title: phrase("settings:providers.editCustomProvider"),
    description: phrase("settings:providers.updateCustomLanguageModel"),
    submit: phrase("settings:providers.updateProvider"),
    saving: phrase("common:updating"),
  },
};

interface CustomProviderDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Without one the dialog adds a provider. */
  editingProvider: LanguageModelProvider | undefined;
}

export function CustomProviderDialog({ editingProvider, ...dialog }: CustomProviderDialogProps) {
  const { t } = useTranslator();
  // The form shows the id without its prefix. While editing, the id field is disabled, so the
  // mutation gets the provider's present id, also without the prefix.
  const {
    form: values,
    change,
    forget,
  } = useForm(
    () => ({
      id: editingProvider?.id.replace(CUSTOM_PROVIDER_ID_PREFIX, "") ?? "",
      name: editingProvider?.name ?? "",
      apiBaseUrl: editingProvider?.apiBaseUrl ?? "",
      envVarName: editingProvider?.envVarName ?? "",
    }),
    editingProvider ? null : "provider",
  );
  // Runs only after a successful save, so a failed one leaves the dialog open with the typed
  // values for another try.
  const onSuccess = () => {
    forget();
    dialog.onOpenChange(false);
  };
  const { createProvider, editProvider } = useCustomProviderMutations();
  // Only the mutation in use is watched, so an error from adding a provider does not show up while
  // editing one.
  const { mutate, isPending, error } = editingProvider ? editProvider : createProvider;
  const { title, description, submit, saving } = editingProvider ? texts.edit : texts.add;
  // `canSubmit` asks only that id, name and base URL are filled in. Whether they fit their
  // patterns is left to the fields, and `envVarName` may stay empty.
  return (
    <FormDialog
      {...dialog}
      title={t(title)}
      description={t(description)}
      submitLabel={t(isPending ? saving : submit)}
      canSubmit={values.id !== "" && values.name !== "" && values.apiBaseUrl !== ""}
      isSaving={isPending}
      onSubmit={() => mutate(values, { onSuccess })}
    >
      {fields.map(({ id, label, placeholder, help, pattern, rule }) => (
        <Field
          key={id}
          label={t(label)}
          description={t(help)}
          disabled={isPending || (id === "id" && editingProvider !== undefined)}
        >
          <TextField
            pattern={pattern}
            title={rule && t(rule)}
            id={id}
            size="lg"
            required={id !== "envVarName"}
            placeholder={t(placeholder)}
            value={values[id]}
            onValueChange={(value) => change({ [id]: value })}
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
