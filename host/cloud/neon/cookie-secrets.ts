// Neon Auth signs its cookies with one secret for each type of branch.
import { randomBytes } from "node:crypto";
import type { DatabaseBranchType } from "#bridge/contracts/app.ts";
import { updateApp } from "#host/apps/app-records.ts";
import { readEnvEntries } from "#host/apps/env-file.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { createLogger } from "#host/base/logging.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { neonBranchOf, requireApp } from "../app-links.ts";
import { branchTypeOfBranch } from "./branches.ts";

const logger = createLogger("neon_utils");

const secretColumns = {
  production: "neonProductionAuthCookieSecret",
  development: "neonDevelopmentAuthCookieSecret",
} as const;

const readEntries = (app: AppRecord) => readEnvEntries({ appPath: resolveAppDirectory(app) });

/** The type of the branch that `.env.local` points at. */
function branchTypeOfEnvFile(app: AppRecord): DatabaseBranchType | undefined {
  const branchId = neonBranchOf(app)?.branchId;
  if (!branchId || branchId === app.neonPreviewBranchId) return undefined;
  return branchTypeOfBranch(app, branchId);
}

async function readSecretInFile(app: AppRecord): Promise<string | undefined> {
  return (await readEntries(app)).find(({ key }) => key === "NEON_AUTH_COOKIE_SECRET")?.value;
}

/** The stored secret, else the one in the file if that belongs to this type, else a new one. */
export async function ensureNeonAuthCookieSecret(
  appId: number,
  branchType: DatabaseBranchType,
): Promise<string> {
  const column = secretColumns[branchType];
  const app = requireApp(appId);
  if (app[column]) return app[column];
  const inFile = branchTypeOfEnvFile(app) === branchType && (await readSecretInFile(app));
  // Read again: another request may have stored one meanwhile, and handed it out.
  const secret = requireApp(appId)[column] || inFile || randomBytes(32).toString("hex");
  updateApp(appId, { [column]: secret });
  return secret;
}

/** Keeps a secret that the user edited in the file, before the app moves to another branch. */
export async function adoptEnvCookieSecret(app: AppRecord): Promise<void> {
  const branchType = branchTypeOfEnvFile(app);
  const secret = branchType && (await readSecretInFile(app));
  if (branchType && secret) updateApp(app.id, { [secretColumns[branchType]]: secret });
}

/** In doubt it does: a test must never sign in to the real service. */
export async function appUsesNeonAuth(app: AppRecord): Promise<boolean> {
  if (Object.values(secretColumns).some((column) => app[column])) return true;
  try {
    return (await readEntries(app)).some(({ key }) =>
      ["NEON_AUTH_BASE_URL", "NEON_AUTH_COOKIE_SECRET"].includes(key),
    );
  } catch (error) {
    logger.warn(`Couldn't inspect .env.local for Neon Auth markers on app ${app.id}:`, error);
    return true;
  }
}
