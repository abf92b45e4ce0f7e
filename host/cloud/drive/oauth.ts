import { z } from "zod";
import { preconditionError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { googleAddresses } from "#host/core/service-addresses.ts";
import { fetchWithTimeout } from "../rate-limit.ts";

const logger = createLogger("google_drive_auth");

const clientIdVariable = "GOOGLE_DRIVE_CLIENT_ID";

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

export function getGoogleDriveOAuthConfig(): { clientId: string } {
  const clientId = process.env[clientIdVariable];
  if (!clientId) throw preconditionError(`Google sign-in needs the setting ${clientIdVariable}.`);
  return { clientId };
}

const tokensSchema = z.object({
  access_token: z.string(),
  refresh_token: z.string().optional(),
  id_token: z.string().optional(),
  expires_in: z.number().optional(),
  token_type: z.string().default("Bearer"),
  scope: z.string().default(googleDriveOAuthScopes),
});
export type GoogleTokens = z.infer<typeof tokensSchema>;

/** Returns null when Google refuses the grant. */
export async function requestGoogleTokens(
  purpose: "exchange" | "refresh",
  grant: Record<string, string>,
): Promise<GoogleTokens | null> {
  const response = await fetchWithTimeout(googleAddresses().token, {
    method: "POST",
    body: new URLSearchParams({ client_id: getGoogleDriveOAuthConfig().clientId, ...grant }),
  });
  if (response.ok) return tokensSchema.parse(await response.json());
  logger.error(`Token ${purpose} failed: ${response.status} ${await response.text()}`);
  return null;
}
