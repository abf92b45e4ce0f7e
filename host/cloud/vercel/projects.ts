/*
 * Finds, creates, links, deploys and unlinks the Vercel project of an app. The link lives in the
 * app's record: creating or connecting writes it through saveVercelProjectLink, disconnecting
 * clears it, and later deployments read it back through vercelProjectOf. Creation keeps a fixed
 * order, from the GitHub check to the project, its link, the variables and the first deployment,
 * because later steps need what earlier ones stored. The live address is looked up when linking,
 * and again whenever the listed deployments include a live one.
 */
import type { VercelDeployment, VercelProjectSummary } from "#bridge/contracts/vercel.ts";
import { explainLostName, toRepoSlug } from "#bridge/shared/app-names.ts";
import { publishInvalidations } from "#bridge/host/invalidation-bus.ts";
import {
  errorMessage,
  externalError,
  notFoundError,
  preconditionError,
} from "#bridge/shared/errors.ts";
import { findApp, loadApp, updateApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { createLogger } from "#host/base/logging.ts";
import type { AppRecord } from "#host/core/database/index.ts";
import { getVercelClient } from "./account.ts";
import type { VercelClient, VercelProject, VercelTeam } from "./client.ts";
import { findProductionUrl, teamIdOf, vercelProjectOf } from "./domains.ts";
import { detectVercelFramework } from "./framework.ts";
import { syncNeonConfigToVercel } from "./neon-sync.ts";

const logger = createLogger("vercel_handlers");

export async function listVercelProjectSummaries(): Promise<VercelProjectSummary[]> {
  const projects = await listAllProjects(getVercelClient());
  // A team without a name is shown by its slug, and a project found without a team has no
  // teamName.
  return projects.map(({ id, name, framework, team }) => ({
    id,
    name,
    framework: framework ?? null,
    teamName: team && (team.name || team.slug),
  }));
}

/** The projects of all teams, and those of the user's own that belong to none. */
async function listAllProjects(
  client: VercelClient,
): Promise<(VercelProject & { team?: VercelTeam })[]> {
  // Each project remembers the team whose list it came from. Called without a team, this asks for
  // the user's own projects.
  const listOf = async (team?: VercelTeam) =>
    (await client.listProjects({ teamId: team?.id })).map((project) => ({ ...project, team }));
  const teams = await client.listTeams();
  // With allSettled, one refused list doesn't lose the others. The list without a team comes last,
  // which matters for the duplicates below.
  const lists = await Promise.allSettled([...teams.map(listOf), listOf()]);
  const refused = lists.filter((list) => list.status === "rejected");
  // A team may want a sign-in of its own.
  for (const { reason } of refused) logger.warn("Vercel lists no projects of a team:", reason);
  // An error is thrown only if no list could be read at all. Otherwise the result is what the
  // remaining lists hold.
  if (refused[0] && refused.length === lists.length) throw refused[0].reason;
  const projects = lists.flatMap((list) => (list.status === "fulfilled" ? list.value : []));
  // Drops duplicate ids and keeps the first entry, the one that knows its team. A Map keeps the
  // last value set for a key, hence the reversal: from A with a team, B, A without one, it sets A
  // without, B, A with, and what returns is B, A with its team.
  return [...new Map(projects.toReversed().map((one) => [one.id, one])).values()].toReversed();
}

/** Never fails: a problem is reported in the result. */
export async function checkVercelProjectNameAvailable(
  name: string,
): Promise<{ available: boolean; error?: string }> {
  const problem = explainLostName(name);
  if (problem) return { available: false, error: problem };
  const slug = toRepoSlug(name);
  try {
    // The search also finds names that merely contain the slug, so only an equal one counts:
    // "my-shop" doesn't take "shop".
    const similar = await getVercelClient().listProjects({ search: slug });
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
  // Checked before the project is created, so that a missing repository leaves nothing behind on
  // Vercel.
  if (!org || !repo) {
    throw preconditionError(
      "App must be connected to a GitHub repository before creating a Vercel project.",
    );
  }
  const framework = await detectVercelFramework(resolveAppDirectory(app));
  logger.info(`Detected framework: ${framework ?? "none detected"} for app at ${app.path}`);

  // A refusal here rejects the request while the app is still unlinked, so it can be tried again.
  const project = await client.createProject(slug, { org, repo }, framework);
  if (!project.id) throw externalError("Failed to create project: No project ID returned.");
  const teamId = teamIdOf(project);
  const url = await findAddress(client, project);
  // Must come before the sync, which loads the app's record again and throws if it names no
  // project.
  saveVercelProjectLink(appId, project, { teamId, url });
  logger.info(
    `Successfully created Vercel project: ${project.id} with GitHub repo: ${org}/${repo}`,
  );

  // Before the deployment, which is built with the variables that the project has then.
  const syncWarning = app.neonProjectId && (await syncNewProject(appId, url));
  logger.info(`Triggering first deployment for project: ${project.id}`);
  try {
    // The app was loaded before the link was saved, but sourceOf needs just its GitHub fields,
    // which the link leaves alone.
    const deployment = await client.deployToProduction(project, teamId, sourceOf(app));
    if (deployment.url) logger.info(`First deployment successful: ${deployment.url}`);
    else logger.warn("First deployment failed: No deployment URL returned");
  } catch (error) {
    logger.warn(`First deployment failed with error: ${errorMessage(error)}`);
  }
  return syncWarning ? { syncWarning } : undefined;
}

/** Publishes the code that GitHub has, with the variables that the project has now. */
export async function deployVercelProject(appId: number): Promise<void> {
  const app = loadApp(appId);
  const project = vercelProjectOf(app);
  if (!project) throw preconditionError("App is not linked to a Vercel project.");
  const { projectId: id, teamId } = project;
  // The id stands in for a name that the record lacks.
  const name = app.vercelProjectName ?? id;
  // Unlike the first deployment, this one was asked for by itself, so its failure reaches the
  // caller.
  await getVercelClient().deployToProduction({ id, name }, teamId, sourceOf(app));
}

function sourceOf({ githubOrg: org, githubRepo: repo, githubBranch }: AppRecord) {
  // A missing or empty branch means "main".
  if (org && repo) return { org, repo, ref: githubBranch || "main" };
  throw preconditionError("Connect the app to GitHub first, or deploy it in Vercel.");
}

export async function connectExistingVercelProject(appId: number, idOrName: string): Promise<void> {
  const client = getVercelClient();
  logger.info(`Connecting to existing Vercel project: ${idOrName} for app ${appId}`);
  const projects = await listAllProjects(client);
  // An id wins over a name. If several teams have a project of that name, the first one listed is
  // taken.
  const project =
    projects.find(({ id }) => id === idOrName) ?? projects.find(({ name }) => name === idOrName);
  if (!project) throw notFoundError("Project not found. Please check the project ID.");
  const teamId = teamIdOf(project);
  // Without a production deployment no address is looked up, and the link is saved with null.
  // getVercelDeployments fills it in later.
  const url = project.targets?.production ? await findAddress(client, project) : undefined;
  saveVercelProjectLink(appId, project, { teamId, url });
  logger.info(`Successfully connected to Vercel project: ${project.id}`);
}

/** The app is linked to the project without an address, too. A look at its deployments finds that later. */
async function findAddress(client: VercelClient, project: VercelProject) {
  const { id: projectId, name } = project;
  try {
    return await findProductionUrl(client, { projectId, teamId: teamIdOf(project) });
  } catch (error) {
    logger.warn(`Failed to find the address of ${name}:`, error);
    return undefined;
  }
}

/** Also keeps the app's live address, once there is a production deployment. */
export async function getVercelDeployments(appId: number): Promise<VercelDeployment[]> {
  const client = getVercelClient();
  const app = findApp(appId);
  const project = app && vercelProjectOf(app);
  // An unknown app gets the same error as one that isn't linked.
  if (!project) throw preconditionError("App is not linked to a Vercel project.");
  logger.info(`Getting deployments for Vercel project: ${project.projectId} for app ${appId}`);
  const { deployments } = await client.listRecentDeployments(project);
  if (!deployments) throw externalError("Failed to retrieve deployments from Vercel.");

  // A preview, or a production deployment that is still building or has failed, doesn't make the
  // app live.
  const isLive = deployments.some(
    ({ readyState, target }) => readyState === "READY" && target === "production",
  );
  if (isLive) {
    // Passing the stored address keeps it as long as it is still a production domain of the
    // project. After a failure url is undefined, and the deployments are returned all the same.
    const url = await findProductionUrl(client, project, app.vercelDeploymentUrl).catch(
      (error: unknown) => logger.warn(`Failed to find the live address of app ${appId}:`, error),
    );
    // The record is read again because the app may have been disconnected or linked elsewhere
    // during the requests above. Its new link must not get the old project's address.
    const isStillLinked = findApp(appId)?.vercelProjectId === project.projectId;
    // An unchanged address is neither written nor announced, so listing the deployments repeatedly
    // causes no refresh of the apps.
    if (url && url !== app.vercelDeploymentUrl && isStillLinked) {
      updateApp(appId, { vercelDeploymentUrl: url });
      publishInvalidations([{ family: "apps" }]);
    }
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

function saveVercelProjectLink(
  appId: number,
  project: VercelProject,
  { teamId, url }: { teamId: string | undefined; url: string | undefined },
): void {
  // Missing values are written as null, so that no team or address of a previously linked project
  // stays behind.
  updateApp(appId, {
    vercelProjectId: project.id,
    vercelProjectName: project.name,
    vercelTeamId: teamId ?? null,
    vercelDeploymentUrl: url ?? null,
  });
}

/** Returns the warning, if there is one. */
async function syncNewProject(appId: number, url?: string): Promise<string | undefined> {
  // The address is passed along although the sync lists the domains itself, so that it can be
  // trusted even if that listing fails.
  const includeDomainHosts = url ? [url] : [];
  // A rejection takes the shape of an ordinary result, so both kinds of failure continue below.
  const { envPushed, warning } = await syncNeonConfigToVercel({ appId, includeDomainHosts }).catch(
    (error: unknown) => ({ envPushed: false, warning: errorMessage(error) }),
  );
  // The database is reachable then, so a remaining warning, such as one about trusted domains, is
  // passed on as it is.
  if (envPushed) return warning;
  logger.warn(`Neon→Vercel sync failed during project creation: ${warning}`);
  return `The published app can't reach its database yet. ${warning}\nOnce that works, choose "Sync to Vercel" under "Database", and then "Deploy now".`;
}
