/*
 * Connects the Vercel contracts to the functions that serve them. Each handler picks the fields it
 * needs from the request and returns the function's result or promise. Several pass their
 * rejections through failedTo, which logs unexpected errors and ensures a message, while the token
 * and Neon handlers let theirs through unchanged.
 */
import { vercelContracts } from "#bridge/contracts/vercel.ts";
import { registerContractHandler as handle } from "#bridge/host/registrar.ts";
import { errorMessage, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { saveVercelAccessToken } from "./account.ts";
import {
  getVercelSyncPreview,
  removeNeonEnvVarsFromVercel,
  syncNeonConfigToVercel,
} from "./neon-sync.ts";
import {
  checkVercelProjectNameAvailable,
  connectExistingVercelProject,
  createVercelProject,
  deployVercelProject,
  disconnectVercelProject,
  getVercelDeployments,
  listVercelProjectSummaries,
} from "./projects.ts";

const logger = createLogger("vercel_handlers");

export function registerVercelHandlers(): void {
  handle(vercelContracts.saveToken, (_event, { token }) => saveVercelAccessToken(token));
  handle(vercelContracts.listProjects, () =>
    listVercelProjectSummaries().catch(failedTo("list Vercel projects")),
  );
  // Needs no failedTo, because a failed check is part of the result.
  handle(vercelContracts.isProjectAvailable, (_event, { name }) =>
    checkVercelProjectNameAvailable(name),
  );
  handle(vercelContracts.createProject, (_event, { appId, name }) =>
    createVercelProject(appId, name).catch(failedTo("create Vercel project")),
  );
  handle(vercelContracts.connectExistingProject, (_event, { appId, projectId }) =>
    connectExistingVercelProject(appId, projectId).catch(failedTo("connect to existing project")),
  );
  handle(vercelContracts.getDeployments, (_event, { appId }) =>
    getVercelDeployments(appId).catch(failedTo("get Vercel deployments")),
  );
  handle(vercelContracts.deploy, (_event, { appId }) =>
    deployVercelProject(appId).catch(failedTo("deploy to Vercel")),
  );
  handle(vercelContracts.disconnect, (_event, { appId }) => disconnectVercelProject(appId));
  handle(vercelContracts.getSyncPreview, (_event, { appId }) => getVercelSyncPreview(appId));
  handle(vercelContracts.syncNeonConfig, (_event, request) => syncNeonConfigToVercel(request));
  handle(vercelContracts.removeNeonEnvVars, (_event, { appId }) =>
    removeNeonEnvVarsFromVercel(appId),
  );
}

/** For `catch`: logs what was not expected, and makes sure that it has a message. */
const failedTo = (action: string) => (error: unknown) => {
  // Errors that the app raises on purpose, such as a failed precondition, keep their type and
  // aren't logged here.
  if (isVelkrinStudioError(error)) throw error;
  logger.error(`[Vercel Handler] Failed to ${action}:`, error);
  // Throwing keeps the promise rejected. Returning would turn the failure into a result. Only the
  // message of the original error survives, or the name of the action if it has none.
  throw new Error(errorMessage(error) || `Failed to ${action}.`);
};
