/*
 * Carries the database and login variables of an app's Neon branch to its Vercel project, previews
 * that, and removes them again. Preview and sync both read the branch through readBranchValues, so
 * they agree on the keys of a branch, and both ask untrustedOrigins which addresses Neon Auth
 * doesn't trust yet. Sync and removal collect the failures of their steps in a Warnings object and
 * return them as one text. They share the list of keys and the target, so removal considers just
 * what a sync can have written.
 */
import type { DatabaseBranchType } from "#bridge/contracts/app.ts";
import type { VercelSyncPreview, VercelSyncResult } from "#bridge/contracts/vercel.ts";
import { errorMessage, preconditionError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { type NeonBranch, requireApp } from "../app-links.ts";
import { getNeonClient } from "../neon/client.ts";
import { deploymentBranchType, getNeonBranchEnvVars, isNeonUrl } from "../neon/env-vars.ts";
import { getVercelClient } from "./account.ts";
import type { VercelEnvVar } from "./client.ts";
import { listDomainNames, vercelProjectOf } from "./domains.ts";
import { newTrustedDomainOrigins } from "./trusted-domains.ts";

const logger = createLogger("vercel_neon_sync");

/** Whichever branch is synced, only production deployments get its variables. */
const vercelSyncTargets = ["production"] as const;
const neonVercelEnvKeys = [
  "DATABASE_URL",
  "NEON_AUTH_BASE_URL",
  "NEON_AUTH_COOKIE_SECRET",
] as const;

export async function getVercelSyncPreview(appId: number): Promise<VercelSyncPreview> {
  const app = requireApp(appId);
  const branchType = deploymentBranchType(app);
  const { branch, variables, authActive } = await readBranchValues(app, branchType);
  const envKeys = variables.map(({ key }) => key);

  let trustedDomainOrigins: string[] = [];
  // The variables are shown even if this part fails: the list of origins then stays empty, and the
  // reason is only logged.
  if (authActive && app.vercelProjectId) {
    try {
      const domains = await listDomainNames(getVercelClient(), app);
      trustedDomainOrigins = await untrustedOrigins(branch, domains);
    } catch (error) {
      logger.warn(`Failed to compute trusted-domain preview for app ${appId}:`, error);
    }
  }
  return {
    vercelProjectName: app.vercelProjectName,
    branchType,
    envKeys,
    cookieSecretIncluded: envKeys.includes("NEON_AUTH_COOKIE_SECRET"),
    target: [...vercelSyncTargets],
    trustedDomainOrigins,
    authActive,
  };
}

/**
 * Gives the Vercel project the branch's variables, and has Neon Auth trust the project's domains.
 * From the first write on, a failure is a warning: the other steps still run, and none is undone.
 */
export async function syncNeonConfigToVercel({
  appId,
  branchType,
  includeDomainHosts = [],
}: {
  appId: number;
  branchType?: DatabaseBranchType;
  includeDomainHosts?: string[];
}): Promise<VercelSyncResult> {
  const app = requireApp(appId);
  const project = vercelProjectOf(app);
  // A missing link, to Vercel here or to Neon in readBranchValues, is thrown before anything is
  // written.
  if (!project) throw preconditionError("This app is not connected to a Vercel project.");
  const { branch, variables, authActive } = await readBranchValues(
    app,
    branchType ?? deploymentBranchType(app),
  );
  const client = getVercelClient();
  const warnings = new Warnings();
  const result: VercelSyncResult = { envPushed: false, domainsAdded: [], skipped: [] };

  await warnings.attempt("Failed to push environment variables to Vercel", async () => {
    // Vercel reports the variables that it refused within a successful response.
    const { failed = [] } = await client.upsertEnvVars(project, variables);
    // One refused variable is enough to leave envPushed false, whatever became of the others.
    if (failed.length > 0) throw new Error(failed.map(({ error }) => error?.message).join(" "));
    result.envPushed = true;
  });

  if (authActive) {
    // Undefined after a failure, in which case the hosts that the caller passed are still tried.
    const domains = await warnings.attempt("Failed to fetch Vercel project domains", () =>
      listDomainNames(client, app),
    );
    await warnings.attempt("Failed to update Neon trusted domains", async () => {
      const neon = await getNeonClient();
      for (const origin of await untrustedOrigins(branch, [
        ...includeDomainHosts,
        ...(domains ?? []),
      ])) {
        await neon.addTrustedDomain(branch, origin);
        // Recorded one by one, so that after a failure the result still names those added before
        // it.
        result.domainsAdded.push(origin);
      }
    });
  } else {
    result.skipped.push("trusted-domains");
    warnings.add(
      "Neon Auth is not active on this branch, so the Vercel domain was not added to the redirect allowlist.",
    );
  }

  logger.info(
    `Synced Neon config to Vercel for app ${appId}: envPushed=${result.envPushed}, domainsAdded=${result.domainsAdded.length}`,
  );
  return { ...result, warning: warnings.joined() };
}

export async function removeNeonEnvVarsFromVercel(
  appId: number,
): Promise<{ removedKeys: string[]; warning?: string }> {
  const project = vercelProjectOf(requireApp(appId));
  if (!project) return { removedKeys: [] };
  const client = getVercelClient();
  const warnings = new Warnings();
  const removedKeys: string[] = [];

  // After a failure there is nothing to loop over, and the warning is returned with an empty list
  // of keys.
  const variables = await warnings.attempt("Failed to list Vercel environment variables", () =>
    client.listEnvVars(project),
  );
  for (const { id, key, target = [] } of variables ?? []) {
    if (!id || !neonVercelEnvKeys.some((neonKey) => neonKey === key)) continue;
    // What previews or development use, the user has set there himself.
    if (!vercelSyncTargets.some((synced) => target.includes(synced))) continue;
    // Each variable is an attempt of its own, so one that can't be removed doesn't hold up the
    // rest.
    await warnings.attempt(`Failed to remove ${key} from Vercel`, async () => {
      // The site may have had a database of its own before, and never got the app's.
      const value = key === "DATABASE_URL" ? await client.readEnvVar(project, id) : null;
      // For the other keys the value is null and neither check applies: their name and target
      // decide alone.
      if (value === "") throw new Error("Vercel hides its value, which may be the site's own.");
      // Leaving the variable in place counts as success: there is no warning, and its key isn't
      // reported as removed.
      if (value !== null && !isNeonUrl(value)) return;
      await client.removeEnvVar(project, id);
      removedKeys.push(key);
    });
  }
  return { removedKeys, warning: warnings.joined() };
}

async function readBranchValues(app: AppRecord, branchType: DatabaseBranchType) {
  const projectId = app.neonProjectId;
  if (!projectId) throw preconditionError("This app is not connected to a Neon project.");
  const { branchId, databaseUrl, neonAuthBaseUrl, neonAuthCookieSecret, isNextJs } =
    await getNeonBranchEnvVars(app, branchType);
  // An empty or missing value drops its variable below. Without Neon Auth, for example, at most
  // DATABASE_URL is left, since the cookie secret depends on the base URL as well.
  const values = {
    DATABASE_URL: databaseUrl,
    NEON_AUTH_BASE_URL: neonAuthBaseUrl,
    NEON_AUTH_COOKIE_SECRET: neonAuthBaseUrl && isNextJs ? neonAuthCookieSecret : undefined,
  };
  const variables = neonVercelEnvKeys.flatMap((key): VercelEnvVar[] => {
    const value = values[key];
    return value ? [{ key, value, type: "encrypted", target: [...vercelSyncTargets] }] : [];
  });
  return { branch: { projectId, branchId }, variables, authActive: Boolean(neonAuthBaseUrl) };
}

/**
 * Neon's list is fetched anew on each call, so a repeated sync doesn't add an origin that is
 * already there.
 */
async function untrustedOrigins(branch: NeonBranch, candidates: string[]): Promise<string[]> {
  const { domains = [] } = await (await getNeonClient()).listTrustedDomains(branch);
  return newTrustedDomainOrigins(
    domains.map(({ domain }) => domain),
    candidates,
  );
}

/**
 * Collects the failures of steps that must not stop the ones after them.
 */
class Warnings {
  readonly #texts: string[] = [];

  add(text: string): void {
    this.#texts.push(text);
  }

  /** Returns undefined when the step fails. */
  async attempt<T>(failure: string, step: () => Promise<T>): Promise<T | undefined> {
    try {
      // Without the await, a rejection would pass by this catch and end the caller's remaining
      // steps.
      return await step();
    } catch (error) {
      this.add(`${failure}: ${errorMessage(error)}`);
      return undefined;
    }
  }

  joined(): string | undefined {
    // No texts join to an empty string, which becomes undefined so that callers can simply test
    // for a warning.
    return this.#texts.join(" ") || undefined;
  }
}
