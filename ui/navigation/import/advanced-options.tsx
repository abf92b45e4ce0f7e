/*
 * Shows the install and start commands of an import in a section that folds away. It keeps no
 * state: each keystroke goes through `change` into the form of `appImport`, so the commands stay
 * the same whichever tab shows them.
 */
import { Collapsible } from "#ui/kit/collapsible.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { AppImport } from "./use-app-import.ts";

interface AdvancedOptionsProps {
  /** Holds the commands, which all ways of importing share. */
  appImport: AppImport;
  disabled: boolean;
}

export function AdvancedOptions({ appImport, disabled }: AdvancedOptionsProps) {
  const { t } = useTranslator("home");
  // The error stands under the start command whichever of the two is missing: "npm ci" alone and
  // "npm start" alone both bring it up, two blank fields do not.
  const { form, change, hasBothCommandsOrNone } = appImport;
  return (
    <Collapsible title={t("advancedOptions")}>
      <div className="flex flex-col gap-3">
        <Field label={t("installCommand")} disabled={disabled}>
          <TextField
            mono
            size="lg"
            placeholder={t("navigation.import.pnpmInstall")}
            value={form.installCommand}
            onValueChange={(installCommand) => change({ installCommand })}
          />
        </Field>
        <Field
          label={t("startCommand")}
          disabled={disabled}
          error={!hasBothCommandsOrNone && t("bothCommandsRequired")}
        >
          <TextField
            mono
            size="lg"
            placeholder={t("navigation.import.pnpmDev")}
            value={form.startCommand}
            onValueChange={(startCommand) => change({ startCommand })}
          />
        </Field>
      </div>
    </Collapsible>
  );
}
