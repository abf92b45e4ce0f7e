/*
 * Keeps the Neon sign-in in the settings and hands out access tokens from there. A token close to
 * its expiry is refreshed first, and the refresh passes its result on through the settings, not as
 * a return value.
 */
import { authError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { OAuthReturn } from "#host/core/deep-links.ts";
import { readSettings, writeSettings } from "#host/core/settings/index.ts";
import { isTokenExpiring, refreshTokens, toStoredTokens } from "../oauth-relay.ts";

const logger = createLogger("neon_management_client");

/** A refresh token works once, so everybody waits for the same refresh. */
let runningRefresh: Promise<void> | undefined;

export function saveNeonTokens(tokens: OAuthReturn): void {
  writeSettings({ neon: toStoredTokens(tokens) });
}

/** A token that is valid for some minutes yet. */
export async function getNeonAccessToken(): Promise<string> {
  const { neon } = readSettings();
  if (!neon?.accessToken?.value)
    throw authError("Neon access token not found. Please authenticate first.");
  if (!isTokenExpiring(neon)) return neon.accessToken.value;

  // No await lies between the test of runningRefresh and its assignment, so two callers can't both
  // start one. It is cleared after a failure too, or else every later call would get the same old
  // rejection.
  await (runningRefresh ??= refreshNeonToken(neon.refreshToken?.value).finally(() => {
    runningRefresh = undefined;
  }));
  // Read anew, because the settings may have changed during the wait: after a new sign-in this is
  // that sign-in's token, and after a disconnect there is none.
  const token = readSettings().neon?.accessToken?.value;
  if (!token) throw authError("Failed to refresh Neon access token");
  return token;
}

async function refreshNeonToken(refreshToken: string | undefined): Promise<void> {
  if (!refreshToken) throw authError("Neon refresh token not found. Please authenticate first.");
  try {
    const tokens = await refreshTokens("neon", refreshToken);
    // The user may have disconnected, or signed in anew, meanwhile.
    if (readSettings().neon?.refreshToken?.value === refreshToken) saveNeonTokens(tokens);
  } catch (error) {
    logger.error("Error refreshing Neon token:", error);
    throw error;
  }
}
