/*
 * Connects the Neon contracts to the functions that carry them out. Requests that change the link,
 * the active branch or the selected branch type go through `changeDatabase`, which first returns
 * the app to its branch, then runs the change in the operation coordinator and puts what failed
 * before the error. The other requests call their function directly, without claiming resources.
 */
import { neonContracts } from "#bridge/contracts/neon.ts";
import { createLoggedContractHandler } from "#bridge/host/registrar.ts";
import { preconditionError } from "#bridge/shared/errors.ts";
import { updateApp } from "#host/apps/app-records.ts";
import {
  type AppOperationRequest,
  appOperationCoordinator,
  readResourceClaim,
} from "#host/apps/operation-coordinator.ts";
import type { AppServices } from "#host/apps/services.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { requireApp } from "../app-links.ts";
import { finishConnectionFlowReturn } from "../connection-flows/flows.ts";
import { rememberLinkedTables } from "../migration/requests.ts";
import { saveNeonTokens } from "./account.ts";
import { getNeonAuthEmailPasswordConfig, setNeonEmailVerification } from "./auth.ts";
import { getAppWithActiveNeonBranch } from "./branches.ts";
import { getNeonBranchEnvVars } from "./env-vars.ts";
import { explainNeonError } from "./errors.ts";
import {
  createNeonProject,
  linkNeonProject,
  setActiveNeonBranch,
  unlinkNeonProject,
} from "./link.ts";
import { describeNeonProject, listNeonProjects } from "./projects.ts";

const handle = createLoggedContractHandler("neon_utils");

/**
 * What a change to the link claims unless the caller passes its own list. The app's path is
 * claimed for reading only.
 */
const linkResources: AppOperationRequest["resources"] = [
  readResourceClaim("app-path"),
  "provider",
  "database-link",
  "repository",
  "runtime-config",
];

export function registerNeonHandlers({ returnToBranch }: Pick<AppServices, "returnToBranch">) {
  /** Runs in the app's queue; `action` completes "Failed to ... for app 1". */
  async function changeDatabase<T>(
    appId: number,
    action: string,
    change: () => Promise<T> | T,
    resources = linkResources,
  ): Promise<T> {
    // What a new link adds to the app's files would stay with the earlier version that is shown.
    await returnToBranch(appId);
    const refuseWhenRecording = "change this app's database";
    // The catch covers whatever the coordinator's run rejects with, but not `returnToBranch`,
    // whose error reaches the caller as it is.
    return appOperationCoordinator
      .run({ appId, operation: action, resources, refuseWhenRecording }, change)
      .catch((error: unknown) => {
        throw explainNeonError(`Failed to ${action} for app ${appId}`, error);
      });
  }

  handle(neonContracts.listProjects, async () => ({
    projects: await listNeonProjects().catch((error: unknown) => {
      throw explainNeonError("Failed to list Neon projects", error);
    }),
  }));
  // An omitted `projectId` makes `describeNeonProject` fall back to the project the app is linked
  // to.
  handle(neonContracts.getProject, (_event, { appId, projectId }) =>
    describeNeonProject(requireApp(appId), projectId),
  );

  handle(neonContracts.createProject, (_event, { appId, name }) =>
    changeDatabase(appId, "create Neon project", () => createNeonProject(appId, name)),
  );
  handle(neonContracts.setAppProject, async (_event, { appId, projectId }) => {
    const link = () => linkNeonProject(appId, projectId);
    // Must be awaited before the tables are remembered, because that step needs the new link. If
    // linking fails, the handler ends here and nothing is remembered.
    const warning = await changeDatabase(appId, "set Neon project", link);
    // Nobody waits for it: where a network lets only the web through, it takes half a minute to fail.
    void rememberLinkedTables(appId);
    // A warning doesn't turn the call into a failure: `success` is true whenever the change didn't
    // throw.
    return { success: true, warning };
  });
  handle(neonContracts.unsetAppProject, async (_event, { appId }) => {
    const unlink = () => unlinkNeonProject(appId);
    return { success: true, warning: await changeDatabase(appId, "unset Neon project", unlink) };
  });
  handle(neonContracts.setActiveBranch, async (_event, { appId, branchId }) => {
    const activate = () => setActiveNeonBranch(appId, branchId);
    return { success: true, warning: await changeDatabase(appId, "set active branch", activate) };
  });

  // The app's active branch is looked up for each request, so these settings follow a switch of
  // branch.
  handle(neonContracts.getEmailPasswordConfig, (_event, { appId }) =>
    getNeonAuthEmailPasswordConfig(getAppWithActiveNeonBranch(appId).branch),
  );
  handle(neonContracts.updateEmailVerification, (_event, { appId, requireEmailVerification }) =>
    setNeonEmailVerification(getAppWithActiveNeonBranch(appId).branch, requireEmailVerification),
  );

  handle(neonContracts.getBranchEnvVars, async (_event, { appId, branchType }) => {
    const variables = await getNeonBranchEnvVars(requireApp(appId), branchType);
    // Picks three fields by name, so that anything else in `variables` doesn't cross the bridge.
    const { databaseUrl, neonAuthBaseUrl, neonAuthCookieSecret } = variables;
    return { databaseUrl, neonAuthBaseUrl, neonAuthCookieSecret };
  });
  handle(neonContracts.setSelectedDatabaseBranchType, async (_event, { appId, branchType }) => {
    // The check runs inside the queued change, so it sees the app's record as it is when its turn
    // comes, after earlier operations may have altered the branches.
    const select = () => {
      if (!requireApp(appId).neonDevelopmentBranchId && branchType === "development") {
        throw preconditionError(
          'This app has no development branch, so it can\'t be selected for deployment. Create one in Neon first. Name it "development", and choose it as the active branch.',
        );
      }
      updateApp(appId, { selectedDatabaseBranchType: branchType });
    };
    // Claims less than a change of the link does, since selecting a type updates the app's record
    // and leaves its files alone.
    await changeDatabase(appId, "select the deployment branch", select, ["provider"]);
    return { success: true };
  });

  // Other builds have no handler for this contract at all.
  if (isEndToEndBuild()) handle(neonContracts.fakeConnect, fakeConnect);
}

/**
 * Sends made-up tokens through the end of the connection flow, so that a test gets connected
 * without a browser or a real account.
 */
async function fakeConnect(): Promise<void> {
  const tokens = { token: "fake-token", refreshToken: "fake-refresh-token", expiresIn: 3600 };
  const result = await finishConnectionFlowReturn("neon", () => saveNeonTokens(tokens));
  // A failure that the flow reports as claimed ends quietly here, and only an unclaimed one is
  // thrown to the caller.
  if (!result.ok && !result.claimed) throw result.error;
}
