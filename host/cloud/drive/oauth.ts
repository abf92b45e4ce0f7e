/*
 * Reads the OAuth client's settings from the environment and trades a grant for tokens at Google's
 * token endpoint. The sign-in flow takes the client id and the scope string from here for its
 * authorization URL, then passes the code it receives to `requestGoogleTokens`. That function adds
 * the client's credentials itself, so a caller supplies just the fields of its grant. A success is
 * parsed into typed tokens, and a refusal becomes one error with a readable reason.
 */
import { z } from "zod";
import { externalError, preconditionError } from "#bridge/shared/errors.ts";
import { parseJson } from "#bridge/shared/json.ts";
import { createLogger } from "#host/base/logging.ts";
import { googleAddresses } from "#host/core/service-addresses.ts";
import { fetchWithTimeout } from "../rate-limit.ts";

const logger = createLogger("google_drive_auth");

const clientIdVariable = "GOOGLE_DRIVE_CLIENT_ID";
const clientSecretVariable = "GOOGLE_DRIVE_CLIENT_SECRET";

/** Drive sync needs only the first; the others are for the Google Workspace MCP servers. */
export const googleDriveOAuthScopes = [
  ...[
    "drive.file",
    "drive.readonly",
    "gmail.readonly",
    "gmail.compose",
    "documents.readonly",
    "documents",
    "spreadsheets.readonly",
    "spreadsheets",
    "presentations.readonly",
    "presentations",
    "calendar.calendarlist.readonly",
    "calendar.events.freebusy",
    "calendar.events.readonly",
    "chat.spaces.readonly",
    "chat.memberships.readonly",
    "chat.messages.readonly",
    "chat.messages.create",
    "chat.users.readstate",
    "directory.readonly",
    "contacts.readonly",
  ].map((name) => `https://www.googleapis.com/auth/${name}`),
  "openid",
  "email",
].join(" ");

/** The name of the variable without which nobody can sign in, while it is not set. */
export function missingGoogleSetting(): string | undefined {
  return process.env[clientIdVariable] ? undefined : clientIdVariable;
}

/** Google wants the secret also from desktop clients, where it is no secret. */
export function getGoogleDriveOAuthConfig(): { clientId: string; clientSecret?: string } {
  const clientId = process.env[clientIdVariable];
  if (!clientId) throw preconditionError(`Google sign-in needs the setting ${clientIdVariable}.`);
  // An empty secret counts as unset, so the token request leaves the field out instead of sending
  // it blank.
  return { clientId, clientSecret: process.env[clientSecretVariable] || undefined };
}

/**
 * OAuth lets a server omit `scope` when it granted exactly what was asked, hence the default to
 * the requested list.
 */
const tokensSchema = z.object({
  access_token: z.string(),
  refresh_token: z.string().optional(),
  id_token: z.string().optional(),
  expires_in: z.number().optional(),
  token_type: z.string().default("Bearer"),
  scope: z.string().default(googleDriveOAuthScopes),
});
export type GoogleTokens = z.infer<typeof tokensSchema>;

const refusalSchema = z.object({ error: z.string(), error_description: z.string().optional() });

/** `failure` is what the user reads before Google's own reason. */
export async function requestGoogleTokens(
  failure: string,
  grant: Record<string, string>,
): Promise<GoogleTokens> {
  const { clientId, clientSecret } = getGoogleDriveOAuthConfig();
  const client = { client_id: clientId, ...(clientSecret && { client_secret: clientSecret }) };
  const response = await fetchWithTimeout("Google", googleAddresses().token, {
    method: "POST",
    body: new URLSearchParams({ ...client, ...grant }),
  });
  if (response.ok) return tokensSchema.parse(await response.json());
  const text = await response.text();
  logger.error(`${failure} ${response.status} ${text}`);
  const refusal = refusalSchema.safeParse(parseJson(text)).data;
  // From most to least specific: a refusal that holds just the error "invalid_grant" gives that
  // word, and JSON that does not fit the schema gives the HTTP status text.
  const reason = refusal?.error_description ?? refusal?.error ?? response.statusText;
  // The dot matches any one character, so "client_secret is missing" and "client secret" both
  // bring the advice.
  const advice = /client.secret/i.test(reason)
    ? ` Set ${clientSecretVariable} to the secret that Google shows for the OAuth client.`
    : "";
  throw externalError(`${failure} Google's reason: ${reason}${advice}`);
}
