/*
 * Sets the channels and data shapes for linking an app to a Vercel project, deploying it, and
 * syncing its database settings there. The requests that create, connect or disconnect a project
 * spread refreshes("apps") into their contract, and saving the token invalidates the settings. A
 * sync can be previewed first: the preview names the keys and target environments, and the sync's
 * own result then tells what was pushed, added or skipped.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { databaseBranchTypeSchema } from "./app.ts";
import { appRefSchema } from "./common.ts";
import { refreshes } from "./scopes.ts";

/**
 * Since a name can occur twice, connectExistingProject takes the id from here and not the name.
 * The framework may be null or absent, so test for both.
 */
const vercelProjectSummarySchema = z.object({
  id: z.string(),
  name: z.string(),
  framework: z.string().nullish(),
  /** Names repeat between teams. */
  teamName: z.string().optional(),
});
export type VercelProjectSummary = z.infer<typeof vercelProjectSummarySchema>;

/**
 * The states and the target are free strings, so a value that this code does not know still
 * parses; code that branches on them needs a fallback. A null target, however, fails the whole
 * list.
 */
const vercelDeploymentSchema = z.object({
  uid: z.string(),
  url: z.string(),
  state: z.string(),
  createdAt: z.number(),
  target: z.string(),
  readyState: z.string(),
});
export type VercelDeployment = z.infer<typeof vercelDeploymentSchema>;

/** What a sync of the app's database settings would write. */
const vercelSyncPreviewSchema = z.object({
  vercelProjectName: z.string().nullable(),
  branchType: databaseBranchTypeSchema,
  envKeys: z.array(z.string()),
  cookieSecretIncluded: z.boolean(),
  /** The environments of the project that get the variables. */
  target: z.array(z.enum(["production", "preview", "development"])),
  trustedDomainOrigins: z.array(z.string()),
  authActive: z.boolean(),
});
export type VercelSyncPreview = z.infer<typeof vercelSyncPreviewSchema>;

/**
 * A warning can stand beside envPushed: true, so its presence alone does not mean that nothing was
 * written.
 */
const vercelSyncResultSchema = z.object({
  envPushed: z.boolean(),
  domainsAdded: z.array(z.string()),
  skipped: z.array(z.string()),
  warning: z.string().optional(),
});
export type VercelSyncResult = z.infer<typeof vercelSyncResultSchema>;

/**
 * The answer of createProject may be undefined as a whole, and its syncWarning may be absent too,
 * so read it with optional chaining.
 */
export const vercelContracts = {
  saveToken: defineContract({
    channel: "vercel:save-token",
    input: z.object({ token: z.string() }),
    output: z.void(),
    invalidates: () => [{ family: "settings" }],
  }),
  listProjects: defineContract({
    channel: "vercel:list-projects",
    input: z.void(),
    output: z.array(vercelProjectSummarySchema),
  }),
  isProjectAvailable: defineContract({
    channel: "vercel:is-project-available",
    input: z.object({ name: z.string() }),
    output: z.object({ available: z.boolean(), error: z.string().optional() }),
  }),
  createProject: defineContract({
    channel: "vercel:create-project",
    input: z.object({ name: z.string(), appId: z.number() }),
    output: z.object({ syncWarning: z.string().optional() }).optional(),
    ...refreshes("apps"),
  }),
  connectExistingProject: defineContract({
    channel: "vercel:connect-existing-project",
    input: z.object({ appId: z.number(), projectId: z.string() }),
    output: z.void(),
    ...refreshes("apps"),
  }),
  getDeployments: defineContract({
    channel: "vercel:get-deployments",
    input: appRefSchema,
    output: z.array(vercelDeploymentSchema),
  }),
  deploy: defineContract({
    channel: "vercel:deploy",
    input: appRefSchema,
    output: z.void(),
  }),
  disconnect: defineContract({
    channel: "vercel:disconnect",
    input: appRefSchema,
    output: z.void(),
    ...refreshes("apps"),
  }),
  getSyncPreview: defineContract({
    channel: "vercel:get-sync-preview",
    input: appRefSchema,
    output: vercelSyncPreviewSchema,
  }),
  syncNeonConfig: defineContract({
    channel: "vercel:sync-neon-config",
    input: z.object({ appId: z.number(), branchType: databaseBranchTypeSchema.optional() }),
    output: vercelSyncResultSchema,
  }),
  removeNeonEnvVars: defineContract({
    channel: "vercel:remove-neon-env-vars",
    input: appRefSchema,
    output: z.object({ removedKeys: z.array(z.string()), warning: z.string().optional() }),
  }),
};
