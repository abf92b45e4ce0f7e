// The changes of an app's link to Neon. Each undoes itself when one of its steps fails.
import type { DatabaseBranchType } from "#bridge/contracts/app.ts";
import type { NeonCreateProjectResult } from "#bridge/contracts/neon.ts";
import { errorMessage, externalError, preconditionError } from "#bridge/shared/errors.ts";
import { findApp, updateApp } from "#host/apps/app-records.ts";
import { envLocalName, readEnvLocalIfExists } from "#host/apps/env-file.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { tellRunningApp } from "#host/runner/servers/tell-running-app.ts";
import { installOperation } from "#host/runner/dependencies/add-dependency.ts";
import {
  assertNoNeonProject,
  assertNoSupabaseProject,
  type NeonBranch,
  requireApp,
} from "../app-links.ts";
import { revertEnvLocal } from "../env-local.ts";
import { commitServerLayer, setUpNitroServerLayer } from "../nitro/server-layer.ts";
import { type Rollback, withRollback } from "../rollback.ts";
import { waitForService } from "../wait-for-service.ts";
import { ensureNeonAuth } from "./auth.ts";
import { branchTypeOfBranch, listNeonBranches } from "./branches.ts";
import { getNeonClient, getNeonOrganizationId, type NeonClient } from "./client.ts";
import { adoptEnvCookieSecret, ensureNeonAuthCookieSecret } from "./cookie-secrets.ts";
import { autoInjectNeonEnvVars, removeNeonEnvVars } from "./env-vars.ts";
import { retryOnLocked } from "./retry.ts";

/** A test branch stays tracked, so that it is still reported. */
const noLink = {
  neonProjectId: null,
  neonDevelopmentBranchId: null,
  neonPreviewBranchId: null,
  neonActiveBranchId: null,
  neonProductionAuthCookieSecret: null,
  neonDevelopmentAuthCookieSecret: null,
  selectedDatabaseBranchType: null,
} satisfies Partial<AppRecord>;

const joinWarnings = (...texts: (string | undefined)[]) =>
  texts.flatMap((text) => (text ? text.replace(/[^.]$/, "$&.") : [])).join(" ") || undefined;

/** Creates a project with the branches main, development and preview, each a child of the last. */
export async function createNeonProject(
  appId: number,
  name: string,
): Promise<NeonCreateProjectResult> {
  const client = await getNeonClient();
  const app = requireUnlinkedApp(appId);
  return withServerLayer(app, async (rollback, serverWarnings) => {
    const organizationId = await getNeonOrganizationId(client);
    const { project, branch } = await retryOnLocked(
      () => client.createProject(name, organizationId),
      `Create project ${name} for app ${appId}`,
    );
    if (!project) throw externalError("Failed to create project: No project data returned.");
    const projectId = project.id;
    rollback.add(`clean up orphan Neon project ${projectId}`, () =>
      retryOnLocked(() => client.deleteProject(projectId), `Delete project ${projectId}`),
    );
    if (!branch) throw externalError("Failed to create project: No branch data returned.");

    const production = { projectId, branchId: branch.id };
    const productionWarning = await activateAuth(production, "production");
    const development = await createChildBranch(client, "development", production);
    const preview = await createChildBranch(client, "preview", development.branch);
    const { branchId } = development.branch;
    const envWarning = await connect(app, rollback, {
      neonProjectId: projectId,
      neonDevelopmentBranchId: branchId,
      neonPreviewBranchId: preview.branch.branchId,
      neonActiveBranchId: branchId,
    });
    const authWarnings = [productionWarning, development.warning, preview.warning];
    return {
      id: projectId,
      name: project.name,
      branchId,
      warning: joinWarnings(...serverWarnings, ...authWarnings, envWarning),
    };
  });
}

/** Undos change the data of the branch with this name, so it must not be that of customers. */
const developmentName = "development";

const worksOnProduction =
  'This project has no branch named "development", so the app and its chats work on production, and no undo takes back what they change there. To protect it, create such a branch in Neon and choose it as the active one.';

/** Returns the warnings. */
export async function linkNeonProject(appId: number, projectId: string) {
  const app = requireUnlinkedApp(appId);
  const branches = await listNeonBranches(projectId);
  const development = branches.find(({ name }) => name === developmentName);
  // Previewing a version overwrites this branch, so it must be one that was made for that.
  const preview = branches.find(
    ({ name, parent_id }) => name === "preview" && development && parent_id === development.id,
  );
  const active = development ?? branches.find((branch) => branch.default);
  if (!active) {
    throw preconditionError(
      "Linked Neon project has no writable branch. Create a development branch in Neon before connecting this app.",
    );
  }
  return withServerLayer(app, async (rollback, serverWarnings) => {
    const envWarning = await connect(app, rollback, {
      neonProjectId: projectId,
      neonDevelopmentBranchId: development?.id ?? null,
      neonPreviewBranchId: preview?.id ?? null,
      neonActiveBranchId: active.id,
    });
    return joinWarnings(...serverWarnings, envWarning, development ? undefined : worksOnProduction);
  });
}

/** The project itself is kept. Returns a warning if the app's settings still lead to it. */
export async function unlinkNeonProject(appId: number): Promise<string | undefined> {
  const app = findApp(appId);
  if (!app) return undefined;
  const warning = await removeNeonEnvVars({ appPath: resolveAppDirectory(app) }).then(
    () => undefined,
    (error: unknown) =>
      `The app's .env.local could not be changed, and may still hold the address of the database: ${errorMessage(error)}`,
  );
  updateApp(appId, noLink);
  tellRunningApp({ appId, changedPaths: [envLocalName] });
  return warning;
}

/** Returns a warning, if any. */
export async function setActiveNeonBranch(appId: number, branchId: string) {
  const app = requireApp(appId);
  const projectId = app.neonProjectId;
  if (!projectId) throw preconditionError(`No Neon project found for app ${appId}`);
  const { branch } = await (await getNeonClient()).getBranch({ projectId, branchId });
  if (branch?.project_id !== projectId)
    throw preconditionError(`Branch ${branchId} does not belong to Neon project ${projectId}`);
  if (branchId === app.neonPreviewBranchId) {
    throw preconditionError(
      "Preview branches are used for historical rollback and cannot be selected as the active Neon branch.",
    );
  }
  // It may have been made since the project was linked, also in place of a former one.
  const isDevelopment = branch.name === developmentName;
  const neonDevelopmentBranchId = isDevelopment ? branchId : app.neonDevelopmentBranchId;
  const branchType = branchTypeOfBranch({ ...app, neonDevelopmentBranchId }, branchId);
  await keepCookieSecrets(app, branchType);
  const warning = await withRollback((rollback) =>
    connect(requireApp(appId), rollback, {
      neonDevelopmentBranchId,
      neonActiveBranchId: branchId,
      ...(branchType === "production" && { selectedDatabaseBranchType: null }),
    }),
  );
  // The server would go on to change the former data.
  tellRunningApp({ appId, changedPaths: [envLocalName] });
  return warning;
}

/** Before a switch: afterwards the old branch's secret in the file would pass for the next one's. */
async function keepCookieSecrets(app: AppRecord, next: DatabaseBranchType): Promise<void> {
  await adoptEnvCookieSecret(app);
  await ensureNeonAuthCookieSecret(app.id, next);
}

/** Also without Neon the app leaves the branch that was active. Returns a warning, if any. */
export async function returnToDevelopment(app: AppRecord, branchId: string) {
  await keepCookieSecrets(app, "development");
  updateApp(app.id, { neonActiveBranchId: branchId });
  // The app's users sign in to the same branch.
  return waitForService("neon", autoInjectNeonEnvVars(app.id, { keepsForeignUrls: true })).catch(
    (error: unknown) =>
      `The app may still sign its users in to the former branch: ${errorMessage(error)}`,
  );
}

/** Gives an app that has no server one, and keeps it if it gets its link. */
async function withServerLayer<T>(
  app: AppRecord,
  link: (rollback: Rollback, serverWarnings: string[]) => Promise<T>,
): Promise<T> {
  const appPath = resolveAppDirectory(app);
  const { layer, result } = await withRollback(async (rollback) => {
    const added = await workInFolder(app.id, installOperation, () =>
      setUpNitroServerLayer(appPath, rollback),
    );
    return { layer: added, result: await link(rollback, added.warnings) };
  });
  await commitServerLayer(appPath, layer);
  tellRunningApp({ appId: app.id, fullSync: true });
  return result;
}

function requireUnlinkedApp(appId: number): AppRecord {
  assertNoSupabaseProject(appId);
  assertNoNeonProject(appId);
  return requireApp(appId);
}

/** Stores the link and points `.env.local` at its active branch. Returns a warning, if any. */
async function connect(app: AppRecord, rollback: Rollback, link: Partial<AppRecord>) {
  const appPath = resolveAppDirectory(app);
  const env = await readEnvLocalIfExists({ appPath });
  const before = Object.fromEntries(Object.entries(app).filter(([column]) => column in noLink));
  rollback.add(`restore .env.local for app ${app.id}`, async () =>
    revertEnvLocal(appPath, { before: env, written: await readEnvLocalIfExists({ appPath }) }),
  );
  rollback.add(`revert the Neon fields of app ${app.id}`, () => updateApp(app.id, before));
  updateApp(app.id, link);
  return autoInjectNeonEnvVars(app.id);
}

/** Old versions of the development branch are looked at in it. */
export async function createPreviewBranch(appId: number, development: NeonBranch) {
  const { branch } = await createChildBranch(await getNeonClient(), "preview", development);
  updateApp(appId, { neonPreviewBranchId: branch.branchId });
  return branch;
}

async function createChildBranch(client: NeonClient, name: string, parent: NeonBranch) {
  const created = await retryOnLocked(
    () => client.createBranch(name, parent),
    `Create ${name} branch for project ${parent.projectId}`,
  );
  if (!created.branch)
    throw externalError(`Failed to create ${name} branch: No branch data returned.`);
  const branch = { ...parent, branchId: created.branch.id };
  return { branch, warning: await activateAuth(branch, name) };
}

async function activateAuth(branch: NeonBranch, name: string): Promise<string | undefined> {
  if (await ensureNeonAuth(branch)) return undefined;
  return `Neon Auth could not be fully activated for the ${name} branch.`;
}
