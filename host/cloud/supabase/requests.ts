/*
 * Connects the Supabase contracts of the bridge to the functions that do the work. Requests that
 * only read go straight to those functions, while linking, unlinking, switching the key and
 * settling leftover functions run through the operation coordinator, which is told the resources
 * they claim. Linking and unlinking share `changeLink` for the claims and `storeLink` for the
 * app's record. Linking a project also rewrites the client file, and does so before the record
 * changes.
 */
import { supabaseContracts } from "#bridge/contracts/supabase.ts";
import { registerContractHandler as handle } from "#bridge/host/registrar.ts";
import {
  errorMessage,
  externalError,
  isVelkrinStudioError,
  notFoundError,
  preconditionError,
} from "#bridge/shared/errors.ts";
import { findApp, updateApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import {
  type AppOperationRequest,
  appOperationCoordinator,
  readResourceClaim,
} from "#host/apps/operation-coordinator.ts";
import type { AppServices } from "#host/apps/services.ts";
import { isEndToEndBuild } from "#host/base/build-mode.ts";
import { tellRunningApp } from "#host/runner/servers/tell-running-app.ts";
import { assertNoNeonProject, requireApp, supabaseProjectOf } from "../app-links.ts";
import { finishConnectionFlowReturn } from "../connection-flows/flows.ts";
import { toStoredTokens } from "../oauth-relay.ts";
import { forgetSupabaseOrganization, storeSupabaseTokens } from "./account.ts";
import { pointClientAt } from "./client-file.ts";
import { toSupabaseAuthorizationError } from "./client.ts";
import { fetchSupabaseEdgeLogs } from "./edge-logs.ts";
import { hasLegacySupabaseKey, switchSupabaseClientToPublishableKey } from "./legacy-key.ts";
import {
  announceLeftoverFunctions,
  listLeftoverFunctions,
  settleLeftoverFunctions,
} from "./leftover-functions.ts";
import {
  listAllSupabaseProjects,
  listSupabaseBranches,
  listSupabaseOrganizations,
} from "./projects.ts";
import { describeDatabaseOfOther } from "./variables.ts";

/** For what may change the app's client file. */
const clientResources: AppOperationRequest["resources"] = [
  readResourceClaim("app-path"),
  "provider",
  "repository",
];

export function registerSupabaseHandlers({
  returnToBranch,
}: Pick<AppServices, "returnToBranch">): void {
  handle(supabaseContracts.listOrganizations, listSupabaseOrganizations);
  handle(supabaseContracts.deleteOrganization, (_event, { organizationSlug }) =>
    forgetSupabaseOrganization(organizationSlug),
  );
  handle(supabaseContracts.listAllProjects, listAllSupabaseProjects);
  // An organization left out of the request becomes null, the form in which the project functions
  // take "none".
  handle(supabaseContracts.listBranches, (_event, { projectId, organizationSlug = null }) =>
    listSupabaseBranches({ supabaseProjectId: projectId, organizationSlug }),
  );
  handle(supabaseContracts.getEdgeLogs, (_event, input) =>
    fetchSupabaseEdgeLogs(
      { supabaseProjectId: input.projectId, organizationSlug: input.organizationSlug },
      { appId: input.appId, start: input.timestampStart },
    ),
  );

  // The steps run strictly in turn: back to the branch, then the change under its claims, then
  // word to the running app. If one of the first two fails, the running app is told nothing.
  handle(supabaseContracts.setAppProject, async (_event, { appId, ...link }) => {
    // What changes in the files of an earlier version, which may be shown now, would stay with that.
    await returnToBranch(appId);
    const result = await changeLink(appId, "connect a Supabase project", async () => {
      assertNoNeonProject(appId);
      const { projectId: supabaseProjectId, organizationSlug = null } = link;
      const app = requireApp(appId);
      const project = { organizationSlug, appPath: resolveAppDirectory(app) };
      // Comes before the link is stored: if the client file cannot be changed, the record goes on
      // naming the former project. The former id is passed along as well, and has to be read
      // before `storeLink` replaces it. Without a new project the client file is left as it is.
      if (supabaseProjectId)
        await pointClientAt({ ...project, supabaseProjectId }, app.supabaseProjectId);
      storeLink(appId, link);
      if (!supabaseProjectId) return {};
      // Asked for once the link is stored, while the operation is still running.
      return { warning: await describeDatabaseOfOther(project.appPath, supabaseProjectId) };
    });
    // Its server would go on to change the former project.
    tellRunningApp({ appId });
    return result;
  });
  // The empty link makes `storeLink` write null to all three link fields.
  handle(supabaseContracts.unsetAppProject, (_event, { app: appId }) =>
    changeLink(appId, "disconnect this app's Supabase project", () => storeLink(appId, {})),
  );

  handle(supabaseContracts.listLeftoverFunctions, (_event, { appId }) =>
    listLeftoverFunctions(appId),
  );
  // Claims only the provider, unlike the operations that may change the client file.
  handle(supabaseContracts.settleLeftoverFunctions, (_event, request) =>
    appOperationCoordinator.run(
      { appId: request.appId, operation: "delete-supabase-functions", resources: ["provider"] },
      () => settleLeftoverFunctions(request),
    ),
  );

  // An app that is missing or not linked is answered with false, without looking at its files or
  // asking Supabase.
  handle(supabaseContracts.detectLegacyAppKey, async (_event, { appId }) => {
    const app = findApp(appId);
    const project = app && supabaseProjectOf(app);
    if (!project) return { hasLegacyKey: false };
    const appPath = resolveAppDirectory(app);
    return { hasLegacyKey: await hasLegacySupabaseKey({ ...project, appPath }) };
  });
  // The app is looked up inside the operation, so `switchKey` works with the record as it is when
  // the operation runs, not when the request came in.
  handle(supabaseContracts.switchAppToPublishableKey, (_event, { appId }) =>
    appOperationCoordinator.run(
      {
        appId,
        operation: "switch-supabase-publishable-key",
        resources: clientResources,
        refuseWhenRecording: "switch this app's Supabase API key",
      },
      async () => ({ outcome: await switchKey(appId) }),
    ),
  );

  // In other builds the contract for the fake connection gets no handler here.
  if (isEndToEndBuild())
    handle(supabaseContracts.fakeConnectAndSetProject, (_event, input) => fakeConnect(input));
}

/**
 * Gives linking and unlinking the same operation name and the same claims; they differ in the
 * wording for `refuseWhenRecording` and in the change itself, which may be synchronous.
 */
function changeLink<T>(
  appId: number,
  refuseWhenRecording: string,
  change: () => Promise<T> | T,
): Promise<T> {
  const operation = "change-supabase-project";
  return appOperationCoordinator.run(
    { appId, operation, resources: clientResources, refuseWhenRecording },
    change,
  );
}

/** A branch is a project of its own, whose parent is the project that the user chose. */
function storeLink(
  appId: number,
  link: Partial<Record<"projectId" | "parentProjectId" | "organizationSlug", string | null>>,
): void {
  // Both lists are read before the update, which clears the first and filters the second by it.
  const { supabaseDeployedFunctions: deployed, supabaseLateFunctions: late } = requireApp(appId);
  // The link is replaced as a whole, not merged: a field that is left out becomes null. If `a` was
  // deployed and the late functions are `a` and `b`, only `b` stays late. With nothing deployed,
  // the late list is kept entire.
  updateApp(appId, {
    supabaseProjectId: link.projectId ?? null,
    supabaseParentProjectId: link.parentProjectId ?? null,
    supabaseOrganizationSlug: link.organizationSlug ?? null,
    supabaseDeployedFunctions: null,
    // What no project has had yet is as new to the next one, which may serve others by these names.
    supabaseLateFunctions: late?.filter((name) => !deployed?.includes(name)) ?? null,
  });
  // Comes after the update, so whoever reads the record in response finds the new link.
  announceLeftoverFunctions();
}

/**
 * Where the detection of a legacy key quietly answers false, a missing app or link is an error
 * here, because the user asked for a change.
 */
async function switchKey(appId: number) {
  const app = findApp(appId);
  if (!app) throw notFoundError(`App ${appId} not found.`);
  const project = supabaseProjectOf(app);
  if (!project) throw preconditionError(`App ${appId} is not connected to a Supabase project.`);
  const appPath = resolveAppDirectory(app);
  return switchSupabaseClientToPublishableKey({ ...project, appPath }).catch((thrown: unknown) => {
    // The conversion comes first, since it may turn the failure into one of the program's own
    // errors. Those pass unchanged; the rest are wrapped with a text that says what failed.
    const error = toSupabaseAuthorizationError(thrown, "update this app's API key");
    if (isVelkrinStudioError(error)) throw error;
    throw externalError(`Couldn't update this app's Supabase API key: ${errorMessage(error)}`);
  });
}

async function fakeConnect({ appId, fakeProjectId }: { appId: number; fakeProjectId: string }) {
  const organizationSlug = "fake-org-id";
  const tokens = {
    token: "mock-entry-pazwqx",
    refreshToken: "mock-renewal-vbzqx",
    expiresIn: 3600,
  };
  // Tokens and link are stored in the callback, so that they are part of finishing the connection
  // flow and its result covers their failure too.
  const result = await finishConnectionFlowReturn("supabase", () => {
    storeSupabaseTokens(organizationSlug, toStoredTokens(tokens));
    storeLink(appId, { projectId: fakeProjectId, organizationSlug });
  });
  // A failure that is already claimed is not thrown a second time.
  if (!result.ok && !result.claimed) throw result.error;
}
