import { isRecord } from "#bridge/shared/json.ts";
import { type KeyPath, type PlainRecord, valueAt } from "./key-path.ts";

/** One place of the settings record that holds a secret, and its name in messages. */
export interface SecretField {
  path: KeyPath;
  label: string;
}

/** Every secret that the record holds now. */
export function secretFields(record: PlainRecord): SecretField[] {
  const fields: SecretField[] = [
    { path: ["supabase", "refreshToken"], label: "Supabase refresh token" },
    { path: ["supabase", "accessToken"], label: "Supabase access token" },
    ...keysAt(record, organizationsPath).flatMap((slug) => [
      {
        path: [...organizationsPath, slug, "accessToken"],
        label: `Supabase access token for organization ${slug}`,
      },
      {
        path: [...organizationsPath, slug, "refreshToken"],
        label: `Supabase refresh token for organization ${slug}`,
      },
    ]),
    { path: ["neon", "refreshToken"], label: "Neon refresh token" },
    { path: ["neon", "accessToken"], label: "Neon access token" },
    { path: ["githubAccessToken"], label: "GitHub access token" },
    { path: ["vercelAccessToken"], label: "Vercel access token" },
    ...keysAt(record, ["providerSettings"]).map((id) => ({
      path: ["providerSettings", id, "apiKey"],
      label: `${id} API key`,
    })),
    {
      path: ["providerSettings", "vertex", "serviceAccountKey"],
      label: "Vertex service account key",
    },
  ];
  return fields.filter(({ path }) => valueAt(record, path) !== undefined);
}

export const organizationsPath = ["supabase", "organizations"] as const;

function keysAt(record: PlainRecord, path: KeyPath): string[] {
  const value = valueAt(record, path);
  return isRecord(value) ? Object.keys(value) : [];
}
