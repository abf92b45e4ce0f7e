/*
 * Edits the Azure OpenAI resource name and API key and shows whether the configuration is
 * complete. The revealed setting supplies the saved values, useCredentials holds the edits and the
 * save, and the environment variables serve as the second source. The status is worked out from
 * saved values and variables, so typing alone does not change it.
 */
import { normalizeApiKey } from "#bridge/shared/models/api-key.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Collapsible } from "#ui/kit/collapsible.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { Skeleton } from "#ui/kit/skeleton.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { CredentialsForm } from "./credentials-form.tsx";
import { secretOrNone, useCredentials } from "./use-credentials.ts";
import { useRevealedSetting } from "./use-revealed-setting.ts";

/**
 * The names are the keys looked up in envVars, and both must have a value for the environment to
 * count as configured.
 */
const variables = [
  { name: "AZURE_API_KEY", testId: "azure-api-key-status" },
  { name: "AZURE_RESOURCE_NAME", testId: "azure-resource-name-status" },
];

/**
 * One notice for each status computed below. The const assertion keeps each variant a literal
 * type, as the banner's prop expects a fixed set.
 */
const statuses = {
  saved: {
    variant: "ok",
    title: phrase("settings:providerPage.azureOpenaiConfigured"),
    text: phrase("settings:providerPage.morvintStudioUseCredentials"),
  },
  environment: {
    variant: "info",
    title: phrase("settings:providerPage.usingEnvironmentVariables"),
    text: phrase("settings:providerPage.azureApiKeyAzure"),
  },
  missing: {
    variant: "danger",
    title: phrase("settings:providerPage.azureOpenaiConfigurationRequired"),
    text: phrase("settings:providerPage.provideAzureResourceName"),
  },
} as const;

export function AzureOpenAiSettings() {
  const { t } = useTranslator("settings");
  const { envVars } = useSettings();
  const { data: entry } = useRevealedSetting("azure");
  // Missing fields become empty strings, so the text fields always get a string value.
  const saved = { resourceName: entry?.resourceName ?? "", apiKey: entry?.apiKey?.value ?? "" };
  // The callback turns the edited fields into what is stored: a resource name of only blanks
  // becomes undefined, and the key is normalized before secretOrNone wraps it.
  const { values, isChanged, edit, save } = useCredentials("azure", saved, (fields) => ({
    resourceName: fields.resourceName.trim() || undefined,
    apiKey: secretOrNone(normalizeApiKey(fields.apiKey, t("providerPage.azureOpenai"))),
  }));
  // Must stay below the hooks, because React needs the same hooks called in the same order on each
  // render. Until the entry arrives, the empty strings above would look like a missing
  // configuration.
  if (!entry) return <Skeleton className="h-xs" />;
  const unsavedStatus = variables.every(({ name }) => envVars[name]) ? "environment" : "missing";
  // Saved values count only as a pair. A saved key without a resource name falls through to the
  // environment, and if one of the two variables is also unset the status is "missing", even
  // though a key exists.
  const status = saved.apiKey && saved.resourceName ? "saved" : unsavedStatus;
  const notice = statuses[status];

  // The extra notice gives way to a save error, so the two do not compete. The list of variables
  // shows only whether each is set, not its value.
  return (
    <>
      <CredentialsForm
        save={save}
        canSave={isChanged}
        notice={
          status === "missing" &&
          !save.error && (
            <Banner title={t("providerPage.configurationNeeded")}>
              {t("providerPage.azureOpenaiRequestsRequire")}
            </Banner>
          )
        }
      >
        <Banner variant={notice.variant} title={t(notice.title)}>
          {t(notice.text)}
        </Banner>
        <Field label={t("providerPage.resourceName")}>
          <TextField
            id="azure-resource-name"
            size="lg"
            autoComplete="off"
            placeholder={t("providerPage.azureOpenaiResource")}
            value={values.resourceName}
            onValueChange={(value) => edit("resourceName", value)}
          />
        </Field>
        <Field label={t("providerPage.apiKey")}>
          <TextField
            id="azure-api-key"
            type="password"
            size="lg"
            autoComplete="off"
            placeholder={t("providerPage.enterAzureOpenaiApi")}
            value={values.apiKey}
            onValueChange={(value) => edit("apiKey", value)}
          />
        </Field>
      </CredentialsForm>
      <Collapsible
        title={t("providerPage.environmentVariablesOptional")}
        defaultOpen
        className="border-t border-line-2 pt-1"
      >
        {variables.map(({ name, testId }) => (
          <div key={name} className="flex h-form items-center justify-between border-b">
            <code>{name}</code>
            <Badge data-testid={testId} variant={envVars[name] ? "ok" : "danger"}>
              {envVars[name] ? t("common:set") : t("common:notSet")}
            </Badge>
          </div>
        ))}
        <p className="mt-2 text-small text-2">{t("providerPage.canContinueConfigureAzure")}</p>
        <p className="mt-2 text-small text-2">{t("providerPage.valuesSavedInSettings")}</p>
      </Collapsible>
    </>
  );
}
