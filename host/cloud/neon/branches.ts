import type { DatabaseBranchType } from "#bridge/contracts/app.ts";
import { externalError, notFoundError, preconditionError } from "#bridge/shared/errors.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { type NeonBranch, neonBranchOf, requireApp } from "../app-links.ts";
import { statusOf, wait } from "../rate-limit.ts";
import { explainLostAnswer, isAnswerLost } from "../sql/lost-answer.ts";
import { type BranchRecord, getNeonClient } from "./client.ts";
import { retryOnLocked } from "./retry.ts";

const defaultRole = "neondb_owner";
const defaultDatabase = "neondb";

/** For `catch`: a 404 becomes undefined. */
export function ignoreNotFound(error: unknown): undefined {
  if (statusOf(error) !== 404) throw error;
  return undefined;
}

/** Every branch but the app's development branch counts as production. */
export function branchTypeOfBranch(app: AppRecord, branchId: string): DatabaseBranchType {
  return branchId === app.neonDevelopmentBranchId ? "development" : "production";
}

export function getAppWithActiveNeonBranch(appId: number): { app: AppRecord; branch: NeonBranch } {
  const app = requireApp(appId);
  if (!app.neonProjectId) throw preconditionError(`No Neon project found for app ${appId}`);
  const branch = neonBranchOf(app);
  if (!branch) throw preconditionError(`No active Neon branch found for app ${appId}`);
  return { app, branch };
}

export async function listNeonBranches(projectId: string): Promise<BranchRecord[]> {
  const { branches } = await (await getNeonClient()).listBranches(projectId);
  if (!branches) throw externalError("Failed to list branches: No branch data returned.");
  return branches;
}

export async function getNeonProductionBranch(
  projectId: string,
): Promise<{ branchId: string; updatedAt: string }> {
  const branch = (await listNeonBranches(projectId)).find((one) => one.default);
  if (!branch)
    throw preconditionError("No production (default) branch found for this Neon project.");
  return { branchId: branch.id, updatedAt: branch.updated_at };
}

/** The URI holds the role's password: keep it out of logs and error texts. */
export async function getNeonConnectionUri({
  pooled,
  ...branch
}: NeonBranch & { pooled?: boolean }): Promise<string> {
  const client = await getNeonClient();
  const [{ roles = [] } = {}, { databases = [] } = {}] = await Promise.all([
    client.listRoles(branch).catch(ignoreNotFound),
    client.listDatabases(branch).catch(ignoreNotFound),
  ]);
  const role =
    roles.find(({ name }) => name === defaultRole) ??
    roles.find((one) => !one.protected) ??
    roles[0];
  const login = {
    role: role?.name || defaultRole,
    database: databases[0]?.name || defaultDatabase,
    pooled,
  };
  const found = await client.getConnectionUri(branch, login).catch(ignoreNotFound);
  if (!found) {
    throw notFoundError(
      "The branch that this app works on is no longer in Neon. Disconnect the project from the app and connect it again.",
    );
  }
  const { uri } = found;
  // The SQL driver would refuse it with an error that quotes it.
  if (!/^postgres(ql)?:$/.test(URL.parse(uri)?.protocol ?? ""))
    throw externalError("Neon returned a connection string that is not valid.");
  return uri;
}

/**
 * Gives the branch the data that the source had at the timestamp. With `preserveUnderName` its
 * former data become its parent, whose id is returned.
 */
export async function restoreNeonBranch({
  sourceBranchId,
  timestamp,
  preserveUnderName,
  ...branch
}: NeonBranch & {
  sourceBranchId: string;
  timestamp: string;
  preserveUnderName?: string;
}): Promise<{ parentId?: string }> {
  const client = await getNeonClient();
  const source = {
    source_branch_id: sourceBranchId,
    source_timestamp: timestamp,
    preserve_under_name: preserveUnderName,
  };
  const restoring = retryOnLocked(
    () => client.restoreBranch(branch, source),
    `Restore branch ${branch.branchId}`,
  );
  const restored = await restoring.catch(async (error: unknown) => {
    if (preserveUnderName && isAnswerLost(error)) {
      // The branch went back if its former data are there. The connection may be broken for some seconds.
      for (const delayMs of [0, 1000, 3000, 9000]) {
        await wait(delayMs);
        const branches = await listNeonBranches(branch.projectId).catch(() => []);
        const preserved = branches.find(({ name }) => name === preserveUnderName);
        if (preserved) return { branch: { parent_id: preserved.id } };
      }
    }
    return explainLostAnswer(error);
  });
  return { parentId: restored.branch?.parent_id };
}

const preservedPrefix = "preserve_";

export const preservedName = (version: string) => `${preservedPrefix}${version}-${Date.now()}`;

/** Deletes what earlier restores have left, without what somebody has branched off since. */
export async function deletePreservedBranches(projectId: string): Promise<void> {
  const branches = await listNeonBranches(projectId);
  const parents = new Set(branches.map(({ parent_id }) => parent_id));
  for (const { id: branchId, name } of branches)
    if (name.startsWith(preservedPrefix) && !parents.has(branchId))
      await deleteNeonBranch({ projectId, branchId });
}

/** A branch that is gone already counts as deleted. */
export async function deleteNeonBranch(
  branch: NeonBranch,
  retry?: { retryBranchWithChildError: boolean },
): Promise<void> {
  const client = await getNeonClient();
  const label = `Delete branch ${branch.branchId}`;
  await retryOnLocked(() => client.deleteBranch(branch), label, retry).catch(ignoreNotFound);
}
