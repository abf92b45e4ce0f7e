/*
 * Adds a custom model to a provider or edits an existing one, and `model` alone decides which: it
 * sets the texts, the starting values, the element ids and what the save replaces. The inputs are
 * drawn from `fields`, whose names are also the keys of the form's values. Those values are all
 * strings while the user types; `save` turns them into a model, and only its success closes the
 * dialog.
 */
import type { LanguageModel } from "#bridge/contracts/language-model.ts";
import { CountField } from "#ui/kit/count-field.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { showSuccess } from "#ui/base/toasts/toasts.tsx";
import { FormDialog } from "#ui/kit/form-dialog.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { useForm } from "#ui/shared/use-form.ts";
import { useSaveCustomModel, useServerModels } from "./use-provider-models.ts";

// The browser lets the form through only with both texts.
const fields = [
  {
    name: "apiName",
    label: phrase("settings:models.modelId"),
    placeholder: phrase("settings:models.mustMatchModelExpected"),
    Control: TextField,
    input: { id: "model-id", required: true },
  },
  {
    name: "displayName",
    label: phrase("settings:models.modelName"),
    placeholder: phrase("settings:models.humanFriendlyNameModel"),
    Control: TextField,
    input: { id: "model-name", required: true },
  },
  {
    name: "description",
    label: phrase("settings:models.description"),
    placeholder: phrase("settings:models.optionalDescribeModelsCapabilities"),
    Control: TextField,
    input: { id: "description" },
  },
  {
    name: "maxOutputTokens",
    label: phrase("settings:models.maxOutputTokens"),
    placeholder: phrase("settings:models.optionalEG4096"),
    Control: CountField,
    input: { id: "max-output-tokens" },
  },
  {
    name: "contextWindow",
    label: phrase("settings:models.contextWindow"),
    placeholder: phrase("settings:models.optionalEG8192"),
    Control: CountField,
    input: { id: "context-window" },
  },
] as const;

/**
 * Kept as phrases because the translator is a hook and exists only inside a component. `t` turns
 * them into text on each render.
 */
const texts = {
  add: {
    title: phrase("settings:models.addCustomModel"),
    description: phrase("settings:models.configureNewLanguageModel"),
    submit: phrase("settings:models.addModel"),
    saving: phrase("settings:models.adding"),
    saved: phrase("settings:models.customModelCreatedSuccessfully"),
  },
  edit: {
    title: phrase("settings:models.editCustomModel"),
    description: phrase("settings:models.modifyConfigurationSelectedLanguage"),
    submit: phrase("settings:models.updateModel"),
    saving: phrase("common:updating"),
    saved: phrase("settings:models.customModelUpdatedSuccessfully"),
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
  const { t } = useTranslator();
  // The fields work on strings, so a count of 4096 starts as `4096` and a missing one as an empty
  // string, not as the word `undefined`. When adding, the second argument names the provider,
  // which keeps the forms of two providers apart; when editing it is null.
  const { form: values, ...kept } = useForm(
    () => ({
      apiName: model?.apiName ?? "",
      displayName: model?.displayName ?? "",
      description: model?.description ?? "",
      maxOutputTokens: String(model?.maxOutputTokens ?? ""),
      contextWindow: String(model?.contextWindow ?? ""),
    }),
    model ? null : `model ${providerId}`,
  );
  /** Until the user names the model, its name is its id. */
  const change = (name: keyof typeof values, value: string) => {
    // Equal texts count as unnamed. Both start empty, so typing `abc` as the id makes the name
    // `abc` too. Once the name is `My model` the two differ, and the id changes alone. An edited
    // model whose name equals its id follows the same rule.
    const isUnnamed = name === "apiName" && values.displayName === values.apiName;
    // Both texts go into one change, so the next comparison never sees one without the other.
    // Spreading `false` adds nothing.
    kept.change({ ...(isUnnamed && { displayName: value }), [name]: value });
  };
  const { mutate, isPending } = useSaveCustomModel(providerId, model);
  // Asked for only while the dialog is open. The ids are suggestions for the first field, which
  // still takes any other text.
  const offered = useServerModels(providerId, { enabled: dialog.open });
  const { title, description, submit, saving, saved } = model ? texts.edit : texts.add;
  // An empty optional field is sent as undefined. `Number` of an empty string is 0, and `||` turns
  // that into undefined, as it does a typed 0 or text that is no number; `8192` becomes 8192.
  const save = () =>
    mutate(
      {
        // One that was pasted with a blank would be another model to the provider.
        apiName: values.apiName.trim(),
        displayName: values.displayName.trim(),
        description: values.description || undefined,
        maxOutputTokens: Number(values.maxOutputTokens) || undefined,
        contextWindow: Number(values.contextWindow) || undefined,
      },
      {
        // Runs after the whole save, including the change of the default model. After an error it
        // doesn't run, so the dialog stays open with what was typed.
        onSuccess() {
          showSuccess(saved);
          kept.forget();
          // Calls the owner's handler directly, so the lock that holds the dialog open during a
          // save doesn't stand in the way.
          dialog.onOpenChange(false);
        },
      },
    );
  return (
    <FormDialog
      {...dialog}
      title={t(title)}
      description={t(description)}
      submitLabel={t(isPending ? saving : submit)}
      canSubmit={values.apiName.trim() !== "" && values.displayName.trim() !== ""}
      isSaving={isPending}
      onSubmit={save}
    >
      <datalist id="server-models">
        {offered.map((id) => (
          <option key={id} value={id} />
        ))}
      </datalist>
      {fields.map(({ name, label, placeholder, Control, input }) => (
        <Field key={name} label={t(label)} disabled={isPending}>
          <Control
            {...input}
            placeholder={t(placeholder)}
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
