import { normalizeApiKey } from "#bridge/shared/models/api-key.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Collapsible } from "#ui/kit/collapsible.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { Skeleton } from "#ui/kit/skeleton.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { CredentialsForm } from "./credentials-form.tsx";
import { secretOrNone, useCredentials } from "./use-credentials.ts";
import { useRevealedSetting } from "./use-revealed-setting.ts";

const variables = [
  { name: "AZURE_API_KEY", testId: "azure-api-key-status" },
  { name: "AZURE_RESOURCE_NAME", testId: "azure-resource-name-status" },
];

const statuses = {
  saved: {
    variant: "ok",
    title: "Azure OpenAI Configured",
    children: "Morvint Studio will use the credentials saved in Settings for Azure OpenAI models.",
  },
  environment: {
    variant: "info",
    title: "Using Environment Variables",
    children:
      "AZURE_API_KEY and AZURE_RESOURCE_NAME are set. Values saved below will override them.",
  },
  missing: {
    variant: "danger",
    title: "Azure OpenAI Configuration Required",
    children:
      "Provide your Azure resource name and API key below, or configure the AZURE_API_KEY and AZURE_RESOURCE_NAME environment variables.",
  },
} as const;

export function AzureOpenAiSettings() {
  const { envVars } = useSettings();
  const { data: entry } = useRevealedSetting("azure");
  const saved = { resourceName: entry?.resourceName ?? "", apiKey: entry?.apiKey?.value ?? "" };
  const { values, isChanged, edit, save } = useCredentials("azure", saved, (fields) => ({
    resourceName: fields.resourceName.trim() || undefined,
    apiKey: secretOrNone(normalizeApiKey(fields.apiKey, "Azure OpenAI")),
  }));
  if (!entry) return <Skeleton className="h-xs" />;
  const unsavedStatus = variables.every(({ name }) => envVars[name]) ? "environment" : "missing";
  const status = saved.apiKey && saved.resourceName ? "saved" : unsavedStatus;

  return (
    <>
      <CredentialsForm
        save={save}
        canSave={isChanged}
        notice={
          status === "missing" &&
          !save.error && (
            <Banner title="Configuration Needed">
              Azure OpenAI requests require both a resource name and API key. Enter them above or
              supply the environment variables instead.
            </Banner>
          )
        }
      >
        <Banner {...statuses[status]} />
        <Field label="Resource Name">
          <TextField
            id="azure-resource-name"
            size="lg"
            autoComplete="off"
            placeholder="your-azure-openai-resource"
            value={values.resourceName}
            onValueChange={(value) => edit("resourceName", value)}
          />
        </Field>
        <Field label="API Key">
          <TextField
            id="azure-api-key"
            type="password"
            size="lg"
            autoComplete="off"
            placeholder="Enter your Azure OpenAI API key"
            value={values.apiKey}
            onValueChange={(value) => edit("apiKey", value)}
          />
        </Field>
      </CredentialsForm>
      <Collapsible
        title="Environment Variables (optional)"
        defaultOpen
        className="border-t border-line-2 pt-1"
      >
        {variables.map(({ name, testId }) => (
          <div key={name} className="flex h-form items-center justify-between border-b">
            <code>{name}</code>
            <Badge data-testid={testId} variant={envVars[name] ? "ok" : "danger"}>
              {envVars[name] ? "Set" : "Not Set"}
            </Badge>
          </div>
        ))}
        <p className="mt-2 text-small text-2">
          You can continue to configure Azure via environment variables. If both variables are
          present and no settings are saved, Morvint Studio will use them automatically.
        </p>
        <p className="mt-2 text-small text-2">
          Values saved in Settings take precedence over environment variables. Restart Velkrin
          Studio after changing environment variables.
        </p>
      </Collapsible>
    </>
  );
}
