import { errorMessage } from "#bridge/shared/errors.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Field } from "#ui/kit/field.tsx";
import { TextArea } from "#ui/kit/text-area.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { Skeleton } from "#ui/kit/skeleton.tsx";
import { CredentialsForm } from "./credentials-form.tsx";
import { secretOrNone, useCredentials } from "./use-credentials.ts";
import { useRevealedSetting } from "./use-revealed-setting.ts";

export function VertexSettings() {
  const { data: entry } = useRevealedSetting("vertex");
  const saved = {
    projectId: entry?.projectId ?? "",
    location: entry?.location ?? "",
    key: entry?.serviceAccountKey?.value ?? "",
  };
  const { values, edit, save } = useCredentials("vertex", saved, (fields) => ({
    projectId: fields.projectId.trim() || undefined,
    // It becomes part of a host name, which a pasted blank would break.
    location: fields.location.trim() || undefined,
    serviceAccountKey: secretOrNone(checkedJson(fields.key)),
  }));
  if (!entry) return <Skeleton className="h-xs" />;
  const isComplete = [saved, values].some((fields) =>
    Object.values(fields).every((value) => value.trim()),
  );

  return (
    <CredentialsForm
      save={save}
      notice={
        !isComplete && (
          <Banner title="Configuration Required">
            Provide Project, Location, and a service account JSON key with Vertex AI access.
          </Banner>
        )
      }
    >
      <Field label="Project ID">
        <TextField
          size="lg"
          placeholder="your-gcp-project-id"
          value={values.projectId}
          onValueChange={(value) => edit("projectId", value)}
        />
      </Field>
      <Field
        label="Location"
        description={`If you see a "model not found" error, try a different region. Some partner models (MaaS) are only available in specific locations (e.g., us-central1, us-west2).`}
      >
        <TextField
          size="lg"
          placeholder="us-central1"
          value={values.location}
          onValueChange={(value) => edit("location", value)}
        />
      </Field>
      <Field label="Service Account JSON Key">
        <TextArea
          mono
          rows={6}
          spellCheck={false}
          className="max-h-sm"
          placeholder="Paste the full JSON contents of your service account key here"
          value={values.key}
          onChange={({ target }) => edit("key", target.value)}
        />
      </Field>
    </CredentialsForm>
  );
}

function checkedJson(text: string): string {
  try {
    if (text) JSON.parse(text);
    return text;
  } catch (cause) {
    throw new Error(`Service account JSON is invalid: ${errorMessage(cause)}`, { cause });
  }
}
