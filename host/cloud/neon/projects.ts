/*
 * Reads Neon projects from the API and reshapes them for the bridge contract. The listing covers
 * one organization up to a fixed maximum. The description joins one project with its branches and
 * labels each branch by comparing it with the ids stored on the app's record.
 */
import type {
  NeonBranchInfo,
  NeonProjectDetails,
  NeonProjectSummary,
} from "#bridge/contracts/neon.ts";
import { externalError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { listNeonBranches } from "./branches.ts";
import { type BranchRecord, getNeonClient, getNeonOrganizationId } from "./client.ts";

const logger = createLogger("neon_utils");

const maxProjects = 100;

export async function listNeonProjects(): Promise<NeonProjectSummary[]> {
  const client = await getNeonClient();
  const organizationId = await getNeonOrganizationId(client);
  const { projects = [] } = await client.listProjects(organizationId, maxProjects);
  // A full page can't be told from a cut one, so exactly 100 projects log the warning too, while
  // 99 don't.
  if (projects.length >= maxProjects) {
    logger.warn(
      `Neon project list may be truncated — returned ${maxProjects} projects (the maximum). Some projects may not be shown.`,
    );
  }
  return projects.map(({ id, name, region_id, created_at }) => ({
    id,
    name,
    regionId: region_id,
    createdAt: created_at,
  }));
}

/** Describes the app's project, or another one as it would be seen from the app. */
export async function describeNeonProject(
  app: AppRecord,
  projectId = app.neonProjectId,
): Promise<NeonProjectDetails> {
  // An app without a link, described without another project's id, ends here before a request is
  // sent.
  if (!projectId) throw externalError(`No Neon project found for app ${app.id}`);
  const client = await getNeonClient();
  const [{ project }, branches] = await Promise.all([
    client.getProject(projectId),
    listNeonBranches(projectId),
  ]);
  if (!project) throw externalError("Failed to get project: No project data returned.");
  return {
    projectId,
    projectName: project.name,
    orgId: project.org_id ?? "<unknown_org_id>",
    branches: branches.map((branch) => ({
      type: roleOfBranch(branch, app),
      branchId: branch.id,
      branchName: branch.name,
      lastUpdated: branch.updated_at,
      parentBranchId: branch.parent_id,
      parentBranchName: branches.find(({ id }) => id === branch.parent_id)?.name,
    })),
  };
}

/**
 * The order of the tests matters: the ids stored on the app win over Neon's default flag. A
 * default branch that the app uses for development is reported as "development", not "production".
 */
function roleOfBranch(branch: BranchRecord, app: AppRecord): NeonBranchInfo["type"] {
  if (branch.id === app.neonDevelopmentBranchId) return "development";
  if (branch.id === app.neonPreviewBranchId) return "preview";
  return branch.default ? "production" : "snapshot";
}
