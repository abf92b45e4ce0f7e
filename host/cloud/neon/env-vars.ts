// The variables by which an app reaches its Neon branch.
import type { DatabaseBranchType } from "#bridge/contracts/app.ts";
import type { EnvVar } from "#bridge/contracts/misc.ts";
import type { NeonBranchEnvVars } from "#bridge/contracts/neon.ts";
import { preconditionError } from "#bridge/shared/errors.ts";
import { type EnvChanges, parseEnvFile, readEnvEntries } from "#host/apps/env-file.ts";
import { type AppFrameworkType, detectAppFramework } from "#host/apps/framework.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { changeEnvLocal } from "../env-local.ts";
import { ensureNeonAuth } from "./auth.ts";
import {
  branchTypeOfBranch,
  getAppWithActiveNeonBranch,
  getNeonConnectionUri,
  getNeonProductionBranch,
} from "./branches.ts";
import { ensureNeonAuthCookieSecret } from "./cookie-secrets.ts";
import { formatNeonError } from "./errors.ts";

const neonDomain = ".neon.tech";
export const isNeonUrl = (value = ""): boolean => value.includes(neonDomain);
const withoutAuth: EnvChanges = { NEON_AUTH_BASE_URL: null, NEON_AUTH_COOKIE_SECRET: null };

const databaseUrls = (uri: string): EnvChanges => ({ DATABASE_URL: uri, POSTGRES_URL: uri });

/** Keeps the app's own tooling from changing the schema while it shows an old version. */
const isDbPushDisabled = "VELKRIN_STUDIO_DISABLE_DB_PUSH";

export function setDbPushDisabledEnv(request: { appPath: string; disabled: boolean }) {
  return changeEnvLocal(request.appPath, { [isDbPushDisabled]: String(request.disabled) });
}

/** The app's own database while it shows an old version: it has to return there also without Neon. */
const ownDatabase = "MORVINT_OWN_DATABASE_URL";

export async function writeDatabaseUrlEnv(request: {
  appPath: string;
  connectionUri: string;
  /** Set if the app leaves it for a while. */
  ownUri?: string;
}): Promise<void> {
  const { appPath, connectionUri, ownUri = null } = request;
  const changes: EnvChanges = {
    ...(await moveHosts(appPath, connectionUri)),
    ...databaseUrls(connectionUri),
    [ownDatabase]: ownUri,
  };
  for (const key of (await readForeignUrls(appPath)).keys()) delete changes[key];
  await changeEnvLocal(appPath, changes);
}

/** The variables by which the user has led the app to a database that is not Neon's. */
async function readForeignUrls(appPath: string): Promise<Map<string, string>> {
  const values = new Map((await readEnvEntries({ appPath })).map(({ key, value }) => [key, value]));
  const isForeign = ([key, value]: [string, string]) =>
    key in databaseUrls("") && value !== "" && !isNeonUrl(value);
  return new Map([...values].filter(isForeign));
}

export const usesForeignDatabase = async (appPath: string): Promise<boolean> =>
  (await readForeignUrls(appPath)).has("DATABASE_URL");

/** Keeps such an address while that of Neon has its place: the user may have it nowhere else. */
const formerName = (key: string) => `MORVINT_FORMER_${key}`;

export async function readOwnDatabaseUrl(appPath: string): Promise<string | undefined> {
  return (await readEnvEntries({ appPath })).findLast(({ key }) => key === ownDatabase)?.value;
}

/** The endpoint, and where it is, of a host such as "ep-cool-lake-12-pooler.eu-central-1.aws.neon.tech". */
const neonHost = /\b(ep-[a-z\d-]+?)(-pooler)?\.([a-z\d.-]+)/g;

/**
 * So Neon, Vercel and Prisma name the app's own database. Others, such as TEST_DATABASE_URL, may mean one
 * branch for good.
 */
const ownNames =
  /^(?:(?:DATABASE|POSTGRES)_URL(?:_UNPOOLED|_NON_POOLING|_NO_SSL)?|POSTGRES_PRISMA_URL|DIRECT_(?:DATABASE_)?URL|(?:PG|POSTGRES_)HOST(?:_UNPOOLED)?|(?:VITE|NEXT_PUBLIC)_NEON_AUTH_(?:BASE_)?URL)$/;

/**
 * Leads what else names the host of the app's database to the new one, such as the variables of Vercel.
 * Otherwise a part of the app would go on to change the data that it has left.
 */
async function moveHosts(appPath: string, connectionUri: string, names = /./): Promise<EnvChanges> {
  const read = (name: string) => readProjectText(appPath, name).catch(() => null);
  const texts = await Promise.all([".env", ".env.development"].map(read));
  const shared = texts.flatMap((text) => parseEnvFile(text ?? ""));
  const toMap = (entries: EnvVar[]) => new Map(entries.map(({ key, value }) => [key, value]));
  const common = toMap(shared);
  // `.env.local` counts before the others.
  const values = toMap([...shared, ...(await readEnvEntries({ appPath }))]);
  const present = values.get("DATABASE_URL") ?? values.get("POSTGRES_URL") ?? "";
  const [source] = present.matchAll(neonHost);
  const [target] = connectionUri.matchAll(neonHost);
  if (!source || !target) return {};
  // The host of Neon Auth has a part of its own before the domain.
  const move = (host: string, endpoint: string, pooler = "", domain = "") =>
    endpoint === source[1]
      ? `${target[1]}${pooler}.${domain.replace(source[3]!, () => target[3]!)}`
      : host;
  const changes: EnvChanges = {};
  for (const [key, value] of values) {
    const moved = value.replace(neonHost, move);
    if (moved === value || key in withoutAuth || !names.test(key)) continue;
    // What another file says needs no second line, which would hide later changes there.
    changes[key] = moved === common.get(key) ? null : moved;
  }
  return changes;
}

/** The app would stay on the database that a file names which counts before `.env.local`. */
export async function assertEnvLocalCounts(appPath: string): Promise<void> {
  const framework = await detectAppFramework(appPath);
  const isVite = framework === "vite" || framework === "vite-nitro";
  for (const name of [".env.development.local", ...(isVite ? [".env.development"] : [])]) {
    const text = await readProjectText(appPath, name);
    const stronger = parseEnvFile(text ?? "").find(
      ({ key, value }) => key in databaseUrls("") || isNeonUrl(value),
    );
    if (!stronger) continue;
    throw preconditionError(
      `${name} keeps the app on another database. Move ${stronger.key} from there to .env.local.`,
    );
  }
}

/** Removes the Neon Auth variables that are not given, unless `preserveExistingAuth`. */
export async function writeNeonEnvVars(request: {
  appPath: string;
  connectionUri: string;
  frameworkType: AppFrameworkType | null;
  neonAuthBaseUrl?: string;
  cookieSecret?: string;
  preserveExistingAuth?: boolean;
  /** The app goes to another branch for good, not to a copy or back from one. */
  isSwitch?: boolean;
  /** The user has not asked for a change, so an address that is not Neon's stays. */
  keepsForeignUrls?: boolean;
}): Promise<void> {
  const { appPath, connectionUri, neonAuthBaseUrl, cookieSecret, preserveExistingAuth } = request;
  const changes: EnvChanges = {
    ...(await moveHosts(appPath, connectionUri, request.isSwitch ? ownNames : undefined)),
    ...databaseUrls(connectionUri),
  };
  for (const [key, value] of await readForeignUrls(appPath))
    if (request.keepsForeignUrls) delete changes[key];
    else changes[formerName(key)] = value;
  if (neonAuthBaseUrl) {
    changes.NEON_AUTH_BASE_URL = neonAuthBaseUrl;
    if (request.frameworkType === "nextjs" && (cookieSecret || !preserveExistingAuth))
      changes.NEON_AUTH_COOKIE_SECRET = cookieSecret || null;
  } else if (!preserveExistingAuth) Object.assign(changes, withoutAuth);
  await changeEnvLocal(appPath, changes);
}

/** The address of a database that is not Neon's stays, or comes back. */
export async function removeNeonEnvVars({ appPath }: { appPath: string }): Promise<void> {
  // When a key is assigned several times, the last one counts.
  const values = new Map((await readEnvEntries({ appPath })).map(({ key, value }) => [key, value]));
  // An app that shows an old version now returns from it without a database.
  const own = values.get(ownDatabase);
  const changes: EnvChanges = {
    ...(own && (await moveHosts(appPath, own))),
    ...withoutAuth,
    [ownDatabase]: null,
    [isDbPushDisabled]: null,
  };
  for (const key of Object.keys(databaseUrls(""))) {
    if (!isNeonUrl(values.get(key))) continue;
    changes[key] = values.get(formerName(key)) ?? null;
    changes[formerName(key)] = null;
  }
  await changeEnvLocal(appPath, changes);
}

/** Points `.env.local` at the app's active branch. Trouble with Neon Auth is only a warning. */
export async function autoInjectNeonEnvVars(
  appId: number,
  options: { keepsForeignUrls?: boolean } = {},
): Promise<string | undefined> {
  const { app, branch } = getAppWithActiveNeonBranch(appId);
  const appPath = resolveAppDirectory(app);
  const connectionUri = await getNeonConnectionUri(branch);
  let warning =
    "Neon Auth could not be fully activated for the active branch. DATABASE_URL was updated, but NEON_AUTH_BASE_URL was not added to .env.local.";
  const neonAuthBaseUrl = await ensureNeonAuth(branch).catch((error: unknown) => {
    warning = `Failed to activate Neon Auth: ${formatNeonError(error)}`;
    return undefined;
  });
  const branchType = branchTypeOfBranch(app, branch.branchId);
  await writeNeonEnvVars({
    appPath,
    connectionUri,
    frameworkType: await detectAppFramework(appPath),
    neonAuthBaseUrl,
    cookieSecret: neonAuthBaseUrl && (await ensureNeonAuthCookieSecret(appId, branchType)),
    preserveExistingAuth: !neonAuthBaseUrl,
    isSwitch: true,
    ...options,
  });
  return neonAuthBaseUrl ? undefined : warning;
}

export function deploymentBranchType(app: AppRecord): DatabaseBranchType {
  return app.selectedDatabaseBranchType === "development" ? "development" : "production";
}

/** What a deployment of the app needs to reach the branch of this type. */
export async function getNeonBranchEnvVars(
  app: AppRecord,
  branchType: DatabaseBranchType,
): Promise<NeonBranchEnvVars & { branchId: string; isNextJs: boolean }> {
  const projectId = app.neonProjectId;
  if (!projectId) throw preconditionError("This app is not connected to a Neon project.");
  const branchId =
    branchType === "production"
      ? (await getNeonProductionBranch(projectId)).branchId
      : app.neonDevelopmentBranchId;
  if (!branchId) {
    throw preconditionError(
      "This app has no development branch. Create one in Neon before requesting a development connection URI.",
    );
  }
  const databaseUrl = await getNeonConnectionUri({ projectId, branchId });
  const neonAuthBaseUrl = await ensureNeonAuth({ projectId, branchId }).catch(() => undefined);
  const isNextJs = (await detectAppFramework(resolveAppDirectory(app))) === "nextjs";
  const neonAuthCookieSecret =
    neonAuthBaseUrl && isNextJs ? await ensureNeonAuthCookieSecret(app.id, branchType) : undefined;
  return { databaseUrl, neonAuthBaseUrl, neonAuthCookieSecret, branchId, isNextJs };
}
