/*
 * Shows a provider's API key from two sources, the saved settings and an environment variable,
 * each in its own collapsible part. The saved key's card, the entry form and the validation dialog
 * share one flows object, so a save, test or delete started in one place is visible in the others.
 * The environment part is display only and appears just for providers that name a variable.
 */
import { Eye, EyeOff, Trash2 } from "lucide-react";
import { useState } from "react";
import type { LanguageModelProvider } from "#bridge/contracts/language-model.ts";
import { Button } from "#ui/kit/button.tsx";
import { Card } from "#ui/kit/card.tsx";
import { Collapsible } from "#ui/kit/collapsible.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Status } from "#ui/kit/status.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ApiKeyForm, type PasteHighlight } from "./api-key-form.tsx";
import { type ApiKeyFlows, useApiKeyFlows } from "./use-api-key-flows.ts";
import { useRevealedSetting } from "./use-revealed-setting.ts";
import { ValidationDialog } from "./validation-dialog.tsx";

interface ApiKeyConfigurationProps {
  provider: LanguageModelProvider;
  pasteHighlight: PasteHighlight;
}

/** Shows where a provider's key comes from. A saved key wins over the environment's. */
export function ApiKeyConfiguration({ provider, pasteHighlight }: ApiKeyConfigurationProps) {
  const { t } = useTranslator("settings");
  const { id, name, envVarName } = provider;
  const { settings, envVars } = useSettings();
  // Called once here and passed down; a separate call in each child would risk giving them
  // separate running states.
  const flows = useApiKeyFlows(id, name);
  // Undefined while the settings are not loaded, or when the provider has no entry or no key.
  const savedKey = settings?.providerSettings[id]?.apiKey?.value;
  // Falsy both when the provider names no variable and when the variable has no value.
  const envKey = envVarName && envVars[envVarName];
  // The settings part starts open if it holds a key or if the environment has none, so a user
  // without any key sees the form at once. With only an environment key it starts closed and the
  // environment part open; with both keys both are open. These are defaults for the first render,
  // not a live rule.
  return (
    <>
      <Collapsible
        title={t("providerPage.apiKeyFromSettings")}
        defaultOpen={Boolean(savedKey) || !envKey}
        className="border-t border-line-2 pt-1"
      >
        {/* Keyed, so that a new key starts out masked. */}
        {savedKey && <SavedKey key={savedKey} providerId={id} maskedKey={savedKey} flows={flows} />}
        <ApiKeyForm
          providerName={name}
          hasSavedKey={Boolean(savedKey)}
          flows={flows}
          pasteHighlight={pasteHighlight}
        />
        <p className="mt-2 text-small text-2">{t("providerPage.settingKeyHereOverride")}</p>
      </Collapsible>
      {envVarName && (
        <Collapsible
          title={t("providerPage.apiKeyFromEnvironment")}
          defaultOpen={Boolean(envKey)}
          className="border-t border-line-2 pt-1"
        >
          <EnvironmentKey
            variable={envVarName}
            maskedKey={envKey}
            isOverridden={Boolean(savedKey)}
          />
          <p className="mt-2 text-small text-2">{t("providerPage.keySetOutsideApplication")}</p>
        </Collapsible>
      )}
      <ValidationDialog flows={flows} />
    </>
  );
}

const keyBox = "grid gap-1 py-2 pr-2 pl-3";
const keyLine = "flex min-h-slim flex-wrap items-center gap-1";

interface SavedKeyProps {
  providerId: string;
  /**
   * Shown while the key is hidden, and also while the revealed one is still loading or has no
   * value.
   */
  maskedKey: string;
  flows: ApiKeyFlows;
}

/**
 * Shows the saved key, masked at first, with buttons to reveal and delete it. Deleting is blocked
 * while any flow runs, including a save or test begun in the form below.
 */
function SavedKey({ providerId, maskedKey, flows }: SavedKeyProps) {
  const { t } = useTranslator("settings");
  const [isShown, setShown] = useState(false);
  // The full key is requested only once the user asks to see it. Hiding it switches the text back
  // by isShown, even if the query still holds the value.
  const { data: revealed } = useRevealedSetting(providerId, { enabled: isShown });
  return (
    <Card variant="sunken" className={`mb-4 ${keyBox}`}>
      <div className="flex items-center justify-between font-medium">
        {t("providerPage.currentKeySettings")}
        <Button
          variant="danger-line"
          size="sm"
          disabled={flows.running !== null}
          onClick={() => flows.run({ type: "delete" })}
        >
          <Trash2 />
          {flows.running === "delete" ? t("common:deleting") : t("common:delete")}
        </Button>
      </div>
      <div className={keyLine}>
        <code className="wrap-anywhere">{(isShown && revealed?.apiKey?.value) || maskedKey}</code>
        <IconButton
          size="sm"
          label={isShown ? t("providerPage.hideApiKey") : t("providerPage.showApiKey")}
          onClick={() => setShown(!isShown)}
        >
          {isShown ? <EyeOff /> : <Eye />}
        </IconButton>
        <Status variant="ok" className="ml-auto">
          {t("providerPage.keyCurrentlyActive")}
        </Status>
      </div>
    </Card>
  );
}

interface EnvironmentKeyProps {
  variable: string;
  /**
   * The value found in the environment, or undefined if the variable is not set.
   */
  maskedKey: string | undefined;
  /**
   * True when a saved key exists, which takes precedence and turns the status to a warning.
   */
  isOverridden: boolean;
}

function EnvironmentKey({ variable, maskedKey, isOverridden }: EnvironmentKeyProps) {
  const { t } = useTranslator("settings");
  // An empty value is treated like an unset variable.
  if (!maskedKey) {
    return (
      <Card variant="sunken" className={keyBox}>
        <div className="font-medium">{t("providerPage.environmentVariableNotSet")}</div>
        <p className="text-2">
          {richText(t("providerPage.variableIsNotSet", { variable }), {
            code: <code />,
          })}
        </p>
      </Card>
    );
  }
  return (
    <Card variant="sunken" className={keyBox}>
      <div className="font-medium">
        {richText(t("providerPage.environmentVariableKey", { variable }), {
          code: <code />,
        })}
      </div>
      <div className={keyLine}>
        <code>{maskedKey}</code>
        <Status variant={isOverridden ? "warn" : "ok"} className="ml-auto">
          {isOverridden
            ? t("providerPage.keyCurrentlyBeingOverridden")
            : t("providerPage.keyCurrentlyActiveNo")}
        </Status>
      </div>
    </Card>
  );
}
