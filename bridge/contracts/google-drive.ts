/*
 * Declares the requests that link a Google account and keep an app's project in step with a Drive
 * folder. The account requests take no input, while the project requests name an app by its id.
 * Turning sync on, turning it off and syncing by hand share one `invalidates` function, which
 * marks that app's cached queries as out of date.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";

/**
 * Whole numbers only: an id such as 1.5 is refused.
 */
const appRef = z.object({ appId: z.int() });
/**
 * Zero passes; -1 and 2.5 do not.
 */
const count = z.int().nonnegative();

/**
 * `lastSyncedAt` is a Date and not a text: a value that has gone through JSON would arrive as a
 * string and fail here.
 */
const googleDriveProjectSyncStatusSchema = z.object({
  enabled: z.boolean(),
  folderId: z.string().nullable(),
  folderName: z.string().nullable(),
  lastSyncedAt: z.date().nullable(),
});

/** How many files one sync moved or removed. */
const driveSyncResultSchema = z.object({
  uploaded: count,
  downloaded: count,
  deletedLocal: count,
  deletedRemote: count,
  conflicts: count,
  /** Left as they were on both sides; the log says why. */
  failed: count,
});
/**
 * Enabling sync answers with these counts too, just as a sync by hand does.
 */
export type DriveSyncResult = z.infer<typeof driveSyncResultSchema>;

/**
 * Gets the request's input, so only the app concerned is named: `{ appId: 7 }` gives one scope,
 * family "app" with `appId` 7.
 */
const invalidates = ({ appId }: { appId: number }): QueryInvalidationScope[] => [
  { family: "app", appId },
];

export const googleDriveContracts = {
  getAccountStatus: defineContract({
    channel: "google-drive-get-account-status",
    input: z.void(),
    output: z.object({
      connected: z.boolean(),
      email: z.string().nullable(),
      /** The setting without which nobody can sign in, while it is not set. */
      missingSetting: z.string().optional(),
    }),
  }),
  connect: defineContract({
    channel: "google-drive-connect",
    input: z.void(),
    output: z.object({ email: z.string().nullable() }),
  }),
  disconnect: defineContract({
    channel: "google-drive-disconnect",
    input: z.void(),
    output: z.void(),
  }),
  getProjectSyncStatus: defineContract({
    channel: "google-drive-get-project-sync-status",
    input: appRef,
    output: googleDriveProjectSyncStatusSchema,
  }),
  enableProjectSync: defineContract({
    channel: "google-drive-enable-project-sync",
    input: appRef,
    output: driveSyncResultSchema,
    invalidates,
  }),
  disableProjectSync: defineContract({
    channel: "google-drive-disable-project-sync",
    input: appRef,
    output: z.void(),
    invalidates,
  }),
  syncProjectNow: defineContract({
    channel: "google-drive-sync-project-now",
    input: appRef,
    output: driveSyncResultSchema,
    invalidates,
  }),
  deleteProjectDriveFolder: defineContract({
    channel: "google-drive-delete-project-folder",
    input: appRef,
    output: z.void(),
  }),
};
