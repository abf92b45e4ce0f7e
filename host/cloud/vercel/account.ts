/*
 * Keeps the Vercel access token in the settings and builds clients from it. A pasted token is
 * trimmed, checked and tried out against Vercel before it is stored, so a refused one leaves the
 * settings as they were. Other code gets its client here and an auth error if no token is stored.
 */
import {
  authError,
  ErrorKind,
  errorMessage,
  externalError,
  isVelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { createVercelClient, type VercelClient } from "./client.ts";

const logger = createLogger("vercel_handlers");

/** A client with the stored token. */
export function getVercelClient(): VercelClient {
  const token = readSettings().vercelAccessToken?.value;
  if (!token) throw authError("Not authenticated with Vercel.");
  return createVercelClient(token);
}

export async function saveVercelAccessToken(pasted: string): Promise<void> {
  const token = pasted.trim();
  if (!token) throw authError("Access token is required.");
  try {
    // `fetch` would refuse such a header with an error that quotes it.
    if (!/^[!-~]+$/.test(token)) throw authError("It has characters that no token has.");
    await createVercelClient(token).getUser();
  } catch (error) {
    logger.error("Error validating Vercel token:", error);
    // The character check above and a 401 or 403 from the client both have this kind, so they
    // share one message. Other failures, such as a 500, keep their own text.
    if (isVelkrinStudioError(error) && error.kind === ErrorKind.Auth)
      throw authError(
        "Failed to save access token: Invalid access token. Please check your token and try again.",
        error,
      );
    throw externalError(`Failed to save access token: ${errorMessage(error)}`, error);
  }
  writeSettings({ vercelAccessToken: { value: token } });
  logger.info("Successfully saved Vercel access token.");
}

/** Never fails: the slug only completes a link. */
export async function getVercelTeamSlug(teamId: string): Promise<string | null> {
  try {
    // The client is made inside the `try`, so a missing token also gives null.
    return (await getVercelClient().getTeam(teamId)).slug ?? null;
  } catch (error) {
    logger.warn("Error getting Vercel team slug:", error);
    return null;
  }
}
