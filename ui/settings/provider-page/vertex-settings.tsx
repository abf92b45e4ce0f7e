/*
 * Edits the project, location and service account key of Vertex. The revealed entry fills `saved`,
 * `useCredentials` lays the user's edits over it, and a save runs the converter given here. An
 * error thrown by that converter fails the mutation, and `CredentialsForm` shows its message.
 */
import { errorMessage } from "#bridge/shared/errors.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { Skeleton } from "#ui/kit/skeleton.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { CredentialsForm } from "./credentials-form.tsx";
import { secretOrNone, useCredentials } from "./use-credentials.ts";
import { useRevealedSetting } from "./use-revealed-setting.ts";

export function VertexSettings() {
  const { t } = useTranslator("settings");
  const { data: entry } = useRevealedSetting("vertex");
  // Computed before the entry has arrived, because the next hook needs it on the first render too;
  // missing values become empty strings.
  const saved = {
    projectId: entry?.projectId ?? "",
    location: entry?.location ?? "",
    serviceAccountKey: entry?.serviceAccountKey?.value ?? "",
  };
  const { values, edit, save } = useCredentials("vertex", saved, (fields) => ({
    projectId: fields.projectId.trim() || undefined,
    // The location becomes part of a host name, which a pasted blank would break.
    location: fields.location.trim() || undefined,
    serviceAccountKey: secretOrNone(checkedJson(fields.serviceAccountKey)),
  }));
  // Stays below the hooks, which React needs in the same order at each render.
  if (!entry) return <Skeleton className="h-xs" />;
  // Either set may be complete. Emptying a field of a complete saved entry brings up no notice,
  // while with "p" and "global" saved but no key, the notice stays until a key is typed.
  const isComplete = [saved, values].some((fields) =>
    Object.values(fields).every((value) => value.trim()),
  );

  return (
    <CredentialsForm
      save={save}
      notice={
        !isComplete && (
          <Banner title={t("providerPage.configurationRequired")}>
            {t("providerPage.provideProjectLocationService")}
          </Banner>
        )
      }
    >
      <Field label={t("providerPage.projectId")}>
        <TextField
          size="lg"
          placeholder={t("providerPage.gcpProjectId")}
          value={values.projectId}
          onValueChange={(value) => edit("projectId", value)}
        />
      </Field>
      <Field label={t("providerPage.location")} description={t("providerPage.ifSeeModelNot")}>
        <TextField
          size="lg"
          placeholder={t("providerPage.usCentral1")}
          value={values.location}
          onValueChange={(value) => edit("location", value)}
        />
      </Field>
      <Field label={t("providerPage.serviceAccountJsonKey")}>
        <TextArea
          mono
          rows={6}
          spellCheck={false}
          className="max-h-sm"
          placeholder={t("providerPage.pasteFullJsonContents")}
          value={values.serviceAccountKey}
          onChange={({ target }) => edit("serviceAccountKey", target.value)}
        />
      </Field>
    </CredentialsForm>
  );
}

function checkedJson(text: string): string {
  try {
    // Empty text skips the parser, which would throw, and `secretOrNone` then turns it into
    // undefined. Only the syntax counts: "{ }" passes and "{" throws.
    if (text) JSON.parse(text);
    return text;
  } catch (cause) {
    // The parser's message becomes part of the translated text, and the error itself stays
    // reachable as `cause`.
    throw new Error(
      String(
        phrase("settings:providerPage.serviceAccountJsonInvalid", { cause: errorMessage(cause) }),
      ),
      { cause },
    );
  }
}
