/*
 * Declares the requests that link an app to a Neon project, choose its branches and read or change
 * how a branch signs users in. Zod schemas describe what goes in and comes out. Requests that
 * alter the link or the active branch also name the query scopes that become stale, computed from
 * the `appId` in their input. Reads name none.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";
import { databaseBranchTypeSchema } from "./app.ts";
import { appRefSchema } from "./common.ts";

/** Warnings tell what did not come about although the request succeeded. */
const warning = z.string().optional();
/**
 * For a request that has no partial outcome to report, such as the choice of a deployment's branch
 * type.
 */
const done = z.object({ success: z.boolean() });
/**
 * `success: true` together with a `warning` is a valid reply, so a caller that looks at `success`
 * alone misses part of the outcome.
 */
const doneWithWarning = z.object({ success: z.boolean(), warning });

/**
 * Carries no `success` flag: the reply is the new project itself, and `warning` is the only sign
 * of a step that did not come about.
 */
const neonCreateProjectResultSchema = z.object({
  id: z.string(),
  name: z.string(),
  /** The development branch, whose address is in the app's `.env.local` by then. */
  branchId: z.string(),
  warning,
});
export type NeonCreateProjectResult = z.infer<typeof neonCreateProjectResultSchema>;

const neonProjectSummarySchema = z.object({
  id: z.string(),
  name: z.string(),
  regionId: z.string(),
  createdAt: z.string(),
});
export type NeonProjectSummary = z.infer<typeof neonProjectSummarySchema>;

/**
 * A branch without a parent may have `parentBranchId` null or missing, but `parentBranchName` can
 * only be missing; null there fails the parse.
 */
const neonBranchInfoSchema = z.object({
  type: z.enum(["production", "development", "snapshot", "preview"]),
  branchId: z.string(),
  branchName: z.string(),
  lastUpdated: z.string(),
  parentBranchId: z.string().nullish(),
  parentBranchName: z.string().optional(),
});
export type NeonBranchInfo = z.infer<typeof neonBranchInfoSchema>;

const neonProjectDetailsSchema = z.object({
  projectId: z.string(),
  projectName: z.string(),
  orgId: z.string(),
  branches: z.array(neonBranchInfoSchema),
});
export type NeonProjectDetails = z.infer<typeof neonProjectDetailsSchema>;

/** What an app needs to reach one branch. */
const neonBranchEnvVarsSchema = z.object({
  databaseUrl: z.string(),
  neonAuthBaseUrl: z.string().optional(),
  neonAuthCookieSecret: z.string().optional(),
});
/**
 * Only `databaseUrl` is certain. The two auth values are optional independently, so one may be
 * present without the other.
 */
export type NeonBranchEnvVars = z.infer<typeof neonBranchEnvVarsSchema>;

/** How a branch signs users in; the field names are the service's own. */
const neonAuthEmailPasswordConfigSchema = z.object({
  enabled: z.boolean(),
  email_verification_method: z.enum(["link", "otp"]),
  require_email_verification: z.boolean(),
  auto_sign_in_after_verification: z.boolean(),
  send_verification_email_on_sign_up: z.boolean(),
  send_verification_email_on_sign_in: z.boolean(),
  disable_sign_up: z.boolean(),
});
export type NeonAuthEmailPasswordConfig = z.infer<typeof neonAuthEmailPasswordConfigSchema>;

/**
 * Names the list of apps and the one app: for `appId` 7 it gives `{ family: "apps" }` and `{
 * family: "app", appId: 7 }`. It asks only for an `appId`, so any input holding one fits.
 */
const appOf = ({ appId }: { appId: number }): QueryInvalidationScope[] => [
  { family: "apps" },
  { family: "app", appId },
];
/**
 * Adds the provider's status to the app's scopes, for requests that change the project link or the
 * active branch. The status scope has no `appId`, so it is the same whichever app was changed.
 */
const invalidates = (input: { appId: number }): QueryInvalidationScope[] => [
  ...appOf(input),
  { family: "provider-status", provider: "neon" },
];

/**
 * `setSelectedDatabaseBranchType` uses `appOf` alone, leaving the provider status as it is.
 * `updateEmailVerification` takes a single flag but answers with the whole sign-in configuration
 * and names no scopes, so the new state has to be taken from its reply.
 */
export const neonContracts = {
  createProject: defineContract({
    channel: "neon:create-project",
    input: z.object({ name: z.string(), appId: z.number() }),
    output: neonCreateProjectResultSchema,
    invalidates,
  }),
  getProject: defineContract({
    channel: "neon:get-project",
    /** A window may still show a project to which the app is no longer linked. */
    input: z.object({ appId: z.number(), projectId: z.string().optional() }),
    output: neonProjectDetailsSchema,
  }),
  listProjects: defineContract({
    channel: "neon:list-projects",
    input: z.void(),
    output: z.object({ projects: z.array(neonProjectSummarySchema) }),
  }),
  setAppProject: defineContract({
    channel: "neon:set-app-project",
    input: z.object({ appId: z.number(), projectId: z.string() }),
    output: doneWithWarning,
    invalidates,
  }),
  unsetAppProject: defineContract({
    channel: "neon:unset-app-project",
    input: appRefSchema,
    output: doneWithWarning,
    invalidates,
  }),
  setActiveBranch: defineContract({
    channel: "neon:set-active-branch",
    input: z.object({ appId: z.number(), branchId: z.string() }),
    output: doneWithWarning,
    invalidates,
  }),
  getEmailPasswordConfig: defineContract({
    channel: "neon:get-email-password-config",
    input: appRefSchema,
    output: neonAuthEmailPasswordConfigSchema,
  }),
  updateEmailVerification: defineContract({
    channel: "neon:update-email-verification",
    input: z.object({ appId: z.number(), requireEmailVerification: z.boolean() }),
    output: neonAuthEmailPasswordConfigSchema,
  }),
  /** Signs in without the service; handled in test builds only. */
  fakeConnect: defineContract({
    channel: "neon:fake-connect",
    input: z.void(),
    output: z.void(),
  }),
  getBranchEnvVars: defineContract({
    channel: "neon:get-branch-env-vars",
    input: z.object({ appId: z.number(), branchType: databaseBranchTypeSchema }),
    output: neonBranchEnvVarsSchema,
  }),
  /** Which branch a deployment uses; null leaves it open. */
  setSelectedDatabaseBranchType: defineContract({
    channel: "neon:set-selected-database-branch-type",
    input: z.object({ appId: z.number(), branchType: databaseBranchTypeSchema.nullable() }),
    output: done,
    invalidates: appOf,
  }),
};
