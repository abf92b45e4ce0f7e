/*
 * Keeps the Google Drive account in the database and hands out access tokens for it. Reading,
 * saving and deleting work on the row with the highest id. A stored access token is reused while
 * it lasts; otherwise the refresh token buys a new one, which is written back to the row.
 */
import { desc, eq } from "drizzle-orm";
import { preconditionError } from "#bridge/shared/errors.ts";
import { db, driveAccount } from "#host/core/database/index.ts";
import { decryptSecret, encryptSecret } from "#host/core/settings/index.ts";
import { requestGoogleTokens } from "./oauth.ts";

const refreshAheadMs = 60_000;

/** The tokens stay encrypted, so that a locked keyring does not hide the account. */
export function readGoogleDriveAccount() {
  return db.select().from(driveAccount).orderBy(desc(driveAccount.id)).get();
}

interface AccessToken {
  accessToken?: string;
  expiresInSeconds?: number;
}

export function saveDriveAccount({
  email,
  refreshToken,
  ...access
}: AccessToken & { email: string | null; refreshToken: string }): void {
  const values = {
    email,
    refreshTokenEncrypted: encryptSecret(refreshToken),
    ...accessColumns(access),
  };
  const account = readGoogleDriveAccount();
  // Signing in again overwrites the existing row, so no second account is added beside it.
  if (account) db.update(driveAccount).set(values).where(eq(driveAccount.id, account.id)).run();
  else db.insert(driveAccount).values(values).run();
}

/** The tokens are forgotten, not revoked. */
export function deleteGoogleDriveAccount(): void {
  const account = readGoogleDriveAccount();
  if (account) db.delete(driveAccount).where(eq(driveAccount.id, account.id)).run();
}

/** Returns a token that is valid for more than a minute. */
export async function getGoogleDriveAccessToken(): Promise<string> {
  const account = readGoogleDriveAccount();
  if (!account) throw preconditionError("Google Drive is not connected.");
  const { accessTokenEncrypted, accessTokenExpiresAt, refreshTokenEncrypted } = account;
  // A null expiry counts as 0 and forces a refresh. With 61 seconds left the stored token is used,
  // with exactly 60 a new one is requested.
  if (accessTokenEncrypted && Number(accessTokenExpiresAt) - Date.now() > refreshAheadMs)
    return decryptSecret(accessTokenEncrypted);

  const tokens = await requestGoogleTokens(
    "Failed to refresh Google Drive access token. Reconnect Google Drive in Settings.",
    { grant_type: "refresh_token", refresh_token: decryptSecret(refreshTokenEncrypted) },
  );
  // Matches no row if the user has disconnected or signed in anew meanwhile.
  db.update(driveAccount)
    .set(accessColumns({ accessToken: tokens.access_token, expiresInSeconds: tokens.expires_in }))
    .where(eq(driveAccount.refreshTokenEncrypted, refreshTokenEncrypted))
    .run();
  // The caller gets the new token even if the update above matched no row.
  return tokens.access_token;
}

/**
 * Missing values become null and are not left out, so an update also clears the old token or
 * expiry. A lifetime of 3600 puts the expiry one hour from now.
 */
function accessColumns({ accessToken, expiresInSeconds }: AccessToken) {
  return {
    accessTokenEncrypted: accessToken ? encryptSecret(accessToken) : null,
    accessTokenExpiresAt: expiresInSeconds ? new Date(Date.now() + expiresInSeconds * 1000) : null,
    updatedAt: new Date(),
  };
}
