// Neon Auth: the sign-in service that each branch can have.
import type { NeonAuthEmailPasswordConfig } from "#bridge/contracts/neon.ts";
import { createLogger } from "#host/base/logging.ts";
import type { NeonBranch } from "../app-links.ts";
import { statusOf } from "../rate-limit.ts";
import { ignoreNotFound } from "./branches.ts";
import { getNeonClient } from "./client.ts";
import { formatNeonError } from "./errors.ts";
import { retryOnLocked } from "./retry.ts";

const logger = createLogger("neon_utils");

const configLifetimeMs = 60_000;
/**
 * Keyed by project and branch. An expired entry stays in the map until the next successful read
 * replaces it or an update deletes it.
 */
const configs = new Map<string, { config: NeonAuthEmailPasswordConfig; expiry: number }>();
const keyOf = ({ projectId, branchId }: NeonBranch) => `${projectId}:${branchId}`;

/**
 * Stands in for the answer when Neon has no configuration for the branch (404).
 */
const defaultConfig: NeonAuthEmailPasswordConfig = {
  enabled: false,
  email_verification_method: "otp",
  require_email_verification: false,
  auto_sign_in_after_verification: true,
  send_verification_email_on_sign_up: false,
  send_verification_email_on_sign_in: false,
  disable_sign_up: false,
};

/** Activates Neon Auth if need be and returns its base URL; none when Neon refuses both to create and to show it. */
export async function ensureNeonAuth(branch: NeonBranch): Promise<string | undefined> {
  const client = await getNeonClient();
  // Each attempt looks before it creates, so a retry after a creation that did succeed finds that
  // one. Only a 404 leads to createAuth; other errors of the lookup are thrown.
  const activate = async () =>
    (await client.getAuth(branch).catch(ignoreNotFound)) ?? client.createAuth(branch);
  try {
    return (await retryOnLocked(activate, `Ensure Neon Auth for branch ${branch.branchId}`))
      .base_url;
  } catch (error) {
    // A 409 means that something is there already, so the code below asks for it once more without
    // creating. Any other error goes to the caller.
    if (statusOf(error) !== 409) throw error;
  }
  try {
    return (await client.getAuth(branch)).base_url;
  } catch (error) {
    logger.warn(
      `Neon Auth schema conflict (409) on branch ${branch.branchId}, and retry fetch also failed: ${formatNeonError(error)}`,
    );
    return undefined;
  }
}

export async function getNeonAuthEmailPasswordConfig(
  branch: NeonBranch,
): Promise<NeonAuthEmailPasswordConfig> {
  const cached = configs.get(keyOf(branch));
  if (cached && Date.now() < cached.expiry) return cached.config;
  const client = await getNeonClient();
  const config =
    (await client.getEmailPasswordConfig(branch).catch(ignoreNotFound)) ?? defaultConfig;
  // The default is cached as well, so a configuration that is made elsewhere may take up to 60
  // seconds to show.
  configs.set(keyOf(branch), { config, expiry: Date.now() + configLifetimeMs });
  return config;
}

export async function setNeonEmailVerification(
  branch: NeonBranch,
  isRequired: boolean,
): Promise<NeonAuthEmailPasswordConfig> {
  const client = await getNeonClient();
  // The two flags change together: if verification were required without a mail on sign-up, new
  // users would get no message to verify with.
  const config = await client.updateEmailPasswordConfig(branch, {
    require_email_verification: isRequired,
    send_verification_email_on_sign_up: isRequired,
  });
  // Deleted after the update, so that the next read fetches the new state. If the update throws,
  // the cached entry stays, as nothing is known to have changed.
  configs.delete(keyOf(branch));
  return config;
}
