/*
 * Describes the requests that connect an app to a Supabase project: listing organizations,
 * projects and branches, linking or unlinking an app, reading logs and tending its functions and
 * key. The listings supply the ids and slugs that later requests take. Requests that change an
 * app's link or files also name the cached queries that become stale.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { appRefSchema } from "./common.ts";
import { appLogEntrySchema } from "./misc.ts";
import { editedFilesOf, refreshes } from "./scopes.ts";

/** A `Date` can hold no later time. */
const latestTimestamp = 8.64e15;

/**
 * Only the slug is certain. An organization that could not be asked can still be listed, with
 * `problem` set and the name and email absent, so display code needs the slug to fall back on.
 */
const supabaseOrganizationSchema = z.object({
  organizationSlug: z.string(),
  name: z.string().optional(),
  ownerEmail: z.string().optional(),
  /** Why the organization could not be asked. */
  problem: z.string().optional(),
});
export type SupabaseOrganization = z.infer<typeof supabaseOrganizationSchema>;

const supabaseProjectSchema = z.object({
  id: z.string(),
  name: z.string(),
  region: z.string(),
  organizationSlug: z.string(),
});
export type SupabaseProject = z.infer<typeof supabaseProjectSchema>;

/**
 * `parentProjectRef` must be present, and is null where there is no parent; leaving it out fails
 * validation.
 */
const supabaseBranchSchema = z.object({
  id: z.string(),
  name: z.string(),
  isDefault: z.boolean(),
  projectRef: z.string(),
  parentProjectRef: z.string().nullable(),
});
export type SupabaseBranch = z.infer<typeof supabaseBranchSchema>;

/**
 * Absent values differ by request: `listBranches` accepts a missing or null slug, whereas
 * `getEdgeLogs` needs the key and accepts null. `unsetAppProject` calls its id `app`, so its input
 * does not fit helpers such as `editedFilesOf`, which read `appId`.
 */
export const supabaseContracts = {
  listOrganizations: defineContract({
    channel: "supabase:list-organizations",
    input: z.void(),
    output: z.array(supabaseOrganizationSchema),
  }),
  /** Forgets the organization's credentials; Supabase keeps the organization. */
  deleteOrganization: defineContract({
    channel: "supabase:delete-organization",
    input: z.object({ organizationSlug: z.string() }),
    output: z.void(),
    invalidates: () => [{ family: "provider-status", provider: "supabase" }],
  }),
  listAllProjects: defineContract({
    channel: "supabase:list-all-projects",
    input: z.void(),
    output: z.array(supabaseProjectSchema),
  }),
  listBranches: defineContract({
    channel: "supabase:list-branches",
    input: z.object({ projectId: z.string(), organizationSlug: z.string().nullish() }),
    output: z.array(supabaseBranchSchema),
  }),
  getEdgeLogs: defineContract({
    channel: "supabase:get-edge-logs",
    input: z.object({
      projectId: z.string(),
      timestampStart: z.number().min(0).max(latestTimestamp).optional(),
      appId: z.number(),
      organizationSlug: z.string().nullable(),
    }),
    output: z.array(appLogEntrySchema),
  }),
  setAppProject: defineContract({
    channel: "supabase:set-app-project",
    input: z.object({
      appId: z.number(),
      projectId: z.string().nullish(),
      parentProjectId: z.string().nullish(),
      organizationSlug: z.string().nullish(),
    }),
    output: z.object({ warning: z.string().optional() }),
    ...refreshes("apps"),
    // Must stay below the spread, since the later property wins. It replaces only `invalidates`;
    // `originHandles` from `refreshes` still names just "apps". For app 7 the scopes are "apps",
    // then "versions" and "uncommitted-files" of app 7. With the spread last, the two scopes of
    // the app would be lost.
    invalidates: (input) => [{ family: "apps" }, ...editedFilesOf(input)],
  }),
  unsetAppProject: defineContract({
    channel: "supabase:unset-app-project",
    input: z.object({ app: z.number() }),
    output: z.void(),
    ...refreshes("apps"),
  }),
  /** The edge functions that the app has deployed and has no code for any more. */
  listLeftoverFunctions: defineContract({
    channel: "supabase:list-leftover-functions",
    input: appRefSchema,
    output: z.array(z.string()),
  }),
  /** Deletes them, or keeps them and does not list them again. */
  settleLeftoverFunctions: defineContract({
    channel: "supabase:settle-leftover-functions",
    input: appRefSchema.extend({ names: z.array(z.string()), keep: z.boolean() }),
    output: z.void(),
  }),
  detectLegacyAppKey: defineContract({
    channel: "supabase:detect-legacy-app-key",
    input: appRefSchema,
    output: z.object({ hasLegacyKey: z.boolean() }),
  }),
  switchAppToPublishableKey: defineContract({
    channel: "supabase:switch-app-to-publishable-key",
    input: appRefSchema,
    output: z.object({ outcome: z.enum(["switched", "already-current", "not-applicable"]) }),
    invalidates: editedFilesOf,
  }),
  /** Handled in test builds only. */
  fakeConnectAndSetProject: defineContract({
    channel: "supabase:fake-connect-and-set-project",
    input: z.object({ appId: z.number(), fakeProjectId: z.string() }),
    output: z.void(),
  }),
};
