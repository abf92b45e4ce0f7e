import type { VercelDeployment, VercelProjectSummary } from "#bridge/contracts/vercel.ts";
import { toRepoSlug } from "#bridge/shared/app-names.ts";
import {
  errorMessage,
  externalError,
  notFoundError,
  preconditionError,
} from "#bridge/shared/errors.ts";
import { findApp, loadApp, updateApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { createLogger } from "#host/base/logging.ts";
import { getProjectTeamId, getVercelClient } from "./account.ts";
import type { VercelClient, VercelProject } from "./client.ts";
import { detectVercelFramework } from "./framework.ts";
import { syncNeonConfigToVercel } from "./neon-sync.ts";

const logger = createLogger("vercel_handlers");

export async function listVercelProjectSummaries(): Promise<VercelProjectSummary[]> {
  const projects = await getVercelClient().listProjects();
  return projects.map(({ id, name, framework }) => ({ id, name, framework: framework ?? null }));
}

/** Never fails: a problem is reported in the result. */
export async function checkVercelProjectNameAvailable(
  name: string,
): Promise<{ available: boolean; error?: string }> {
  const slug = toRepoSlug(name);
  try {
    const similar = await getVercelClient().listProjects(slug);
    return similar.some((project) => project.name === slug)
      ? { available: false, error: "Project name is not available." }
      : { available: true };
  } catch (error) {
    return { available: false, error: errorMessage(error) || "Unknown error" };
  }
}

/** Once the project is linked, neither the Neon sync nor the first deployment can fail the request. */
export async function createVercelProject(
  appId: number,
  name: string,
): Promise<{ syncWarning: string } | undefined> {
  const slug = toRepoSlug(name);
  const client = getVercelClient();
  logger.info(`Creating Vercel project: ${slug} for app ${appId}`);
  const app = loadApp(appId);
  const { githubOrg: org, githubRepo: repo } = app;
  if (!org || !repo) {
    throw preconditionError(
      "App must be connected to a GitHub repository before creating a Vercel project.",
    );
  }
  const framework = await detectVercelFramework(resolveAppDirectory(app));
  logger.info(`Detected framework: ${framework ?? "none detected"} for app at ${app.path}`);

  const project = await client.createProject(slug, { org, repo }, framework);
  if (!project.id) throw externalError("Failed to create project: No project ID returned.");
  const [domain] = await client.listDomains(project.id);
  if (!domain) {
    throw externalError(
      `Vercel created the project "${project.name}" without a domain. Connect to it as an existing project.`,
    );
  }
  await saveVercelProjectLink(client, appId, project, domain);
  logger.info(
    `Successfully created Vercel project: ${project.id} with GitHub repo: ${org}/${repo}`,
  );

  // Before the deployment, which is built with the variables that the project has then.
  const syncWarning = app.neonProjectId && (await syncNewProject(appId, domain));
  logger.info(`Triggering first deployment for project: ${project.id}`);
  try {
    const { url } = await client.deployToProduction(project, {
      org,
      repo,
      ref: app.githubBranch || "main",
    });
    if (url) logger.info(`First deployment successful: ${url}`);
    else logger.warn("First deployment failed: No deployment URL returned");
  } catch (error) {
    logger.warn(`First deployment failed with error: ${errorMessage(error)}`);
  }
  return syncWarning ? { syncWarning } : undefined;
}

export async function connectExistingVercelProject(appId: number, idOrName: string): Promise<void> {
  const client = getVercelClient();
  logger.info(`Connecting to existing Vercel project: ${idOrName} for app ${appId}`);
  const project = (await client.listProjects()).find(({ id, name }) =>
    [id, name].includes(idOrName),
  );
  if (!project) throw notFoundError("Project not found. Please check the project ID.");
  await saveVercelProjectLink(client, appId, project, project.targets?.production?.url);
  logger.info(`Successfully connected to Vercel project: ${project.id}`);
}

/** Also keeps the app's live address at that of the newest ready production deployment. */
export async function getVercelDeployments(appId: number): Promise<VercelDeployment[]> {
  const client = getVercelClient();
  const app = findApp(appId);
  if (!app?.vercelProjectId) throw preconditionError("App is not linked to a Vercel project.");
  logger.info(`Getting deployments for Vercel project: ${app.vercelProjectId} for app ${appId}`);
  const { deployments } = await client.listRecentDeployments(app.vercelProjectId);
  if (!deployments) throw externalError("Failed to retrieve deployments from Vercel.");

  const live = deployments.find(
    ({ readyState, target, url }) => readyState === "READY" && target === "production" && url,
  );
  const liveUrl = live && `https://${live.url}`;
  const isStillLinked = findApp(appId)?.vercelProjectId === app.vercelProjectId;
  if (liveUrl && liveUrl !== app.vercelDeploymentUrl && isStillLinked) {
    logger.info(
      `Updating deployment URL for app ${appId}: ${app.vercelDeploymentUrl} -> ${liveUrl}`,
    );
    updateApp(appId, { vercelDeploymentUrl: liveUrl });
  }
  return deployments.map(({ uid, url, state, createdAt, created, target, readyState }) => ({
    uid,
    url,
    state: state ?? "unknown",
    createdAt: createdAt ?? created ?? 0,
    target: target ?? "production",
    readyState: readyState ?? "unknown",
  }));
}

/** Changes nothing on Vercel. */
export function disconnectVercelProject(appId: number): void {
  logger.info(`Disconnecting Vercel project for appId: ${appId}`);
  updateApp(loadApp(appId).id, {
    vercelProjectId: null,
    vercelProjectName: null,
    vercelTeamId: null,
    vercelDeploymentUrl: null,
  });
}

async function saveVercelProjectLink(
  client: VercelClient,
  appId: number,
  project: VercelProject,
  domain: string | undefined,
): Promise<void> {
  updateApp(appId, {
    vercelProjectId: project.id,
    vercelProjectName: project.name,
    vercelTeamId: await getProjectTeamId(client, project),
    vercelDeploymentUrl: domain ? `https://${domain}` : null,
  });
}

/** Returns the warning, if there is one. */
async function syncNewProject(appId: number, domain: string): Promise<string | undefined> {
  try {
    return (await syncNeonConfigToVercel({ appId, includeDomainHosts: [domain] })).warning;
  } catch (error) {
    logger.warn(`Neon→Vercel sync failed during project creation: ${errorMessage(error)}`);
    return errorMessage(error) || "Failed to sync Neon config to Vercel.";
  }
}
