/*
 * Declares the calls with which a window lists, creates, changes, runs and deletes apps and
 * reaches their files, screenshots and sandboxes. The zod schemas come first and give both the
 * runtime shapes and the exported types; `appViewSchema` is the base that the details, the list
 * items and the results of creating or copying spread. The contracts then pair a channel with an
 * input and an output. Some that change data add `invalidates`, which works out from the input,
 * and at times the result, which queries have gone stale; `originHandles`, where present, names a
 * subset of those scopes.
 */
import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import type { QueryInvalidationScope } from "#bridge/shared/invalidation-scopes.ts";
import { chatModeSchema } from "#bridge/shared/settings-record.ts";
import { appRefSchema, savedFileSchema, seenVersion } from "./common.ts";
import { editedFilesOf, foundFoldersOf, projectLists, workingTreeOf } from "./scopes.ts";

/**
 * The key itself stays required: null passes, a missing key does not. Fields that may be left out
 * add `.optional()`, as `directory` does, and then have three states: text, null and undefined.
 */
const textOrNull = z.string().nullable();

/** In characters of its data URL: a longer picture of an app is refused. */
export const maxScreenshotLength = 5 * 1024 * 1024;

/** The production or the development branch of an app's database. */
export const databaseBranchTypeSchema = z.enum(["production", "development"]);
export type DatabaseBranchType = z.infer<typeof databaseBranchTypeSchema>;

/** An app as windows see it; its secrets stay in the host. */
export const appViewSchema = z.object({
  id: z.number(),
  name: z.string(),
  /** A "chat" project has a folder of documents in place of code. */
  type: z.enum(["app", "chat"]),
  /** As stored: relative to the apps folder, or absolute. */
  path: z.string(),
  /** The folder that the user chose for a chat project; null while it is in its own. */
  directory: textOrNull.optional(),
  /** Whether an app is in a folder that the user has chosen, which is mostly a project of his own. */
  isUsedInPlace: z.boolean().optional(),
  createdAt: z.date(),
  updatedAt: z.date(),
  githubOrg: textOrNull,
  githubRepo: textOrNull,
  githubBranch: textOrNull,
  supabaseProjectId: textOrNull,
  supabaseParentProjectId: textOrNull,
  supabaseOrganizationSlug: textOrNull,
  neonProjectId: textOrNull,
  neonDevelopmentBranchId: textOrNull,
  neonPreviewBranchId: textOrNull,
  neonActiveBranchId: textOrNull,
  selectedDatabaseBranchType: databaseBranchTypeSchema.nullable(),
  vercelProjectId: textOrNull,
  vercelProjectName: textOrNull,
  vercelDeploymentUrl: textOrNull,
  vercelTeamId: textOrNull,
  installCommand: textOrNull,
  startCommand: textOrNull,
  previewUrl: textOrNull,
  isFavorite: z.boolean(),
  testingEnabled: z.boolean(),
  collectionId: z.number().nullable(),
});
/**
 * `z.date()` accepts Date objects only, so an ISO string in `createdAt` or `updatedAt` fails the
 * check. The sandbox schemas below differ: they keep their times as strings.
 */
export type AppView = z.infer<typeof appViewSchema>;

/** An app with its files and what its connected services say of it. */
export const appDetailsSchema = z.object({
  ...appViewSchema.shape,
  /** Relative paths. */
  files: z.array(z.string()),
  frameworkType: z.enum(["nextjs", "vite", "vite-nitro", "other"]).nullish(),
  supabaseProjectName: textOrNull,
  vercelTeamSlug: textOrNull,
  /** The absolute folder. */
  resolvedPath: z.string().optional(),
});
/**
 * Readers must expect both null and a missing key for `frameworkType`, while the two service names
 * have to be present, if only as null. A field added to `appViewSchema` becomes part of this type
 * through the spread.
 */
export type AppDetails = z.infer<typeof appDetailsSchema>;

/**
 * Leaves out the files and service names that the details carry, so a list of many apps need not
 * gather them. Code that needs the folder must cope with a missing `resolvedPath`.
 */
const appListItemSchema = z.object({
  ...appViewSchema.shape,
  resolvedPath: z.string().optional(),
  isDefaultChatProject: z.boolean().optional(),
});
export type AppListItem = z.infer<typeof appListItemSchema>;

/** Names one run of one app. */
export const appRunInvocationRefSchema = z.object({
  kind: z.literal("app-run"),
  entityKey: z.number(),
  operationId: z.string().min(1),
});

/** What the cloud sandbox service reports of an app's sandbox. */
export const cloudSandboxStatusSchema = z.object({
  sandboxId: z.string(),
  status: z.string(),
  previewUrl: z.string(),
  previewAuthToken: z.string(),
  previewPort: z.int(),
  syncRevision: z.int().nonnegative(),
  initialSyncCompleted: z.boolean(),
  appStatus: z.enum(["starting", "running", "standby", "failed"]),
  syncAgentHealthy: z.boolean(),
  createdAt: z.string(),
  lastActiveAt: z.string(),
  lastSuccessfulSyncAt: textOrNull,
  expiresAt: z.string(),
  terminationReason: textOrNull,
  lastErrorCode: textOrNull,
  lastErrorMessage: textOrNull,
  /** The last upload that failed on this machine. */
  localSyncErrorMessage: textOrNull.optional(),
});

export const cloudSandboxShareLinkSchema = z.object({
  sandboxId: z.string(),
  shareLinkId: z.string(),
  url: z.string(),
  expiresAt: z.string(),
});

/**
 * Both matched fields must be present in a hit, with null where there is no such text to show.
 */
const appSearchHitSchema = z.object({
  id: z.number(),
  name: z.string(),
  createdAt: z.date(),
  matchedChatTitle: textOrNull,
  matchedChatMessage: textOrNull,
});
export type AppSearchHit = z.infer<typeof appSearchHitSchema>;

/**
 * A snippet comes already cut in three, so a window can mark the match without searching again.
 * The schema does not tie `snippets` to `matchesContent`: a hit with true may still lack them.
 */
const fileSearchHitSchema = z.object({
  path: z.string(),
  matchesContent: z.boolean(),
  snippets: z
    .array(z.object({ before: z.string(), match: z.string(), after: z.string(), line: z.number() }))
    .optional(),
});
export type FileSearchHit = z.infer<typeof fileSearchHitSchema>;

const archiveEntrySchema = z.object({
  name: z.string(),
  isDirectory: z.boolean(),
  uncompressedSize: z.number(),
  compressedSize: z.number(),
});
export type ArchiveEntry = z.infer<typeof archiveEntrySchema>;

/**
 * Failure is reported per app, so `deleteApps` can succeed as a call while some of its apps
 * remain. `error` is optional even when `success` is false; whoever shows it needs a text of his
 * own to fall back on.
 */
const appDeletionResultSchema = z.object({
  appId: z.number(),
  success: z.boolean(),
  error: z.string().optional(),
});
export type AppDeletionResult = z.infer<typeof appDeletionResultSchema>;

const fileOfApp = z.object({ appId: z.number(), filePath: z.string() });

/**
 * These three name a family without an id, so the same objects can serve several contracts. They
 * are shared, and must not be changed in place.
 */
const apps: QueryInvalidationScope = { family: "apps" };
const chats: QueryInvalidationScope = { family: "chats" };
const collections: QueryInvalidationScope = { family: "app-collections" };
/** All that loses something with an app. */
const deletion: QueryInvalidationScope[] = [
  ...projectLists,
  chats,
  collections,
  { family: "planner" },
];
/**
 * The family "app" is distinct from "apps". A change to a field that both the list and the details
 * show has to name both scopes, or one of them keeps the old value.
 */
const oneApp = (appId: number): QueryInvalidationScope => ({ family: "app", appId });

/**
 * A contract without `invalidates` declares no stale queries. That holds for plain reads, but also
 * for calls such as `runApp` and `stopApp`, so a caller cannot count on a refresh after those.
 */
export const appContracts = {
  createApp: defineContract({
    channel: "create-app",
    input: z.object({
      name: z.string().min(1),
      initialChatMode: chatModeSchema.optional(),
      /** Ties the app to a first prompt that may still be called off. */
      firstPromptCreationOperationId: z.string().min(1).optional(),
    }),
    output: z.object({
      app: z.object({ ...appViewSchema.shape, resolvedPath: z.string() }),
      chatId: z.number(),
    }),
    // The new app comes with a chat, whose id is in the output, so the chat lists go stale as
    // well.
    invalidates: () => [apps, chats],
  }),
  createChatProject: defineContract({
    channel: "create-chat-project",
    input: z.object({ name: z.string().min(1), directory: z.string().nullish() }),
    output: appRefSchema,
    // The user may have chosen a folder that holds more than documents.
    invalidates: () => projectLists,
  }),
  getApp: defineContract({ channel: "get-app", input: z.number(), output: appDetailsSchema }),
  listApps: defineContract({
    channel: "list-apps",
    input: z.void(),
    output: z.object({ apps: z.array(appListItemSchema) }),
  }),
  deleteApp: defineContract({
    channel: "delete-app",
    input: z.object({ appId: z.number(), keepProjectFiles: z.boolean().optional() }),
    output: z.void(),
    // The output is void, so there is no result to decide by and the whole list is returned.
    // `deleteApps` can be more exact.
    invalidates: () => deletion,
    originHandles: () => [apps, collections],
  }),
  deleteApps: defineContract({
    channel: "delete-apps",
    input: z.object({
      appIds: z.array(z.number()).min(1),
      keepProjectFiles: z.boolean().optional(),
    }),
    output: z.object({ results: z.array(appDeletionResultSchema) }),
    // One success is enough for the full list, since its scopes do not depend on which app went:
    // results of false and true give all of `deletion`, false and false give an empty array. The
    // input is therefore ignored.
    invalidates: (_, { results }) => (results.some(({ success }) => success) ? deletion : []),
    originHandles: () => [apps, collections],
  }),
  copyApp: defineContract({
    channel: "copy-app",
    input: z.object({ appId: z.number(), newAppName: z.string(), withHistory: z.boolean() }),
    output: z.object({
      app: z.object({ ...appViewSchema.shape, resolvedPath: z.string().optional() }),
    }),
    // No "app" scope is needed: the lists gain an entry, and the copy is returned as an app of its
    // own.
    invalidates: () => [...projectLists, chats],
  }),
  renameApp: defineContract({
    channel: "rename-app",
    input: z.object({
      appId: z.number(),
      appName: z.string(),
      appPath: z.string(),
      autoResolveConflicts: z.boolean().optional(),
    }),
    output: z.object({ name: z.string(), path: z.string() }),
    // Chats name the apps to which they refer.
    invalidates: ({ appId }) => [...projectLists, oneApp(appId), chats],
    // Only the list of apps is named here; the app's own scope and the chats appear in
    // `invalidates` alone.
    originHandles: () => [apps],
  }),
  previewAppFolderName: defineContract({
    channel: "preview-app-folder-name",
    input: z.object({ name: z.string(), appId: z.number().optional() }),
    output: z.object({ folderName: z.string() }),
  }),
  runApp: defineContract({
    channel: "run-app",
    input: z.object({ appId: z.number(), invocationRef: appRunInvocationRefSchema.optional() }),
    output: z.void(),
  }),
  stopApp: defineContract({ channel: "stop-app", input: appRefSchema, output: z.void() }),
  /** Who holds the port without which an app has failed to start. */
  findPortConflict: defineContract({
    channel: "find-port-conflict",
    input: appRefSchema,
    output: z
      .object({
        port: z.number(),
        /** Null for a program that is none of the apps. */
        holder: z.object({ appId: z.number(), name: z.string() }).nullable(),
      })
      .nullable(),
  }),
  restartApp: defineContract({
    channel: "restart-app",
    input: z.object({
      appId: z.number(),
      invocationRef: appRunInvocationRefSchema.optional(),
      removeNodeModules: z.boolean().optional(),
      recreateSandbox: z.boolean().optional(),
    }),
    output: z.void(),
  }),
  getCloudSandboxStatus: defineContract({
    channel: "get-cloud-sandbox-status",
    input: appRefSchema,
    output: cloudSandboxStatusSchema.nullable(),
  }),
  createCloudSandboxShareLink: defineContract({
    channel: "create-cloud-sandbox-share-link",
    input: z.object({ appId: z.number(), expiresInSeconds: z.int().positive().optional() }),
    output: cloudSandboxShareLinkSchema,
  }),
  editAppFile: defineContract({
    channel: "edit-app-file",
    input: z.object({
      appId: z.number(),
      filePath: z.string(),
      content: z.string(),
      seen: seenVersion,
    }),
    output: savedFileSchema.extend({
      /** The app did not have the file. */
      isNew: z.boolean().optional(),
    }),
    // The condition picks a function, which is then called with the input. A missing `isNew`
    // counts as false and gives `editedFilesOf`; only true gives `workingTreeOf`, because a new
    // file changes which files exist and not just what one of them holds.
    invalidates: (input, { isNew }) => (isNew ? workingTreeOf : editedFilesOf)(input),
  }),
  readAppFile: defineContract({
    channel: "read-app-file",
    input: fileOfApp,
    output: z.string(),
  }),
  listArchiveEntries: defineContract({
    channel: "list-archive-entries",
    input: fileOfApp,
    output: z.object({ entries: z.array(archiveEntrySchema), truncated: z.boolean() }),
  }),
  openFileExternally: defineContract({
    channel: "open-app-file-externally",
    input: fileOfApp,
    output: z.void(),
  }),
  respondToAppInput: defineContract({
    channel: "respond-to-app-input",
    input: z.object({ appId: z.number(), response: z.string() }),
    output: z.void(),
  }),
  searchAppFiles: defineContract({
    channel: "search-app-files",
    input: z.object({ appId: z.number(), query: z.string() }),
    output: z.array(fileSearchHitSchema),
  }),
  changeAppLocation: defineContract({
    channel: "change-app-location",
    input: z.object({ appId: z.number(), parentDirectory: z.string() }),
    output: z.object({ resolvedPath: z.string() }),
    // The app keeps its id, but its folder is part of both the list and the details.
    // `foundFoldersOf` takes an object, unlike `oneApp`, which takes the bare number.
    invalidates: ({ appId }) => [...projectLists, oneApp(appId), ...foundFoldersOf({ appId })],
  }),
  renameBranch: defineContract({
    channel: "rename-branch",
    input: z.object({
      appId: z.number(),
      oldBranchName: z.string(),
      newBranchName: z.string(),
    }),
    output: z.void(),
    // Both scopes carry the id, so branches and versions of other apps are not named as stale.
    invalidates: ({ appId }) => [
      { family: "branches", appId },
      { family: "versions", appId },
    ],
  }),
  addToFavorite: defineContract({
    channel: "add-to-favorite",
    input: appRefSchema,
    output: z.object({ isFavorite: z.boolean() }),
    // `isFavorite` belongs to `appViewSchema` and so shows in the list as well as in the details.
    // The output tells the state after the call.
    invalidates: ({ appId }) => [apps, oneApp(appId)],
    originHandles: () => [apps],
  }),
  setTestingEnabled: defineContract({
    channel: "set-testing-enabled",
    input: z.object({ appId: z.number(), enabled: z.boolean() }),
    output: z.object({ testingEnabled: z.boolean() }),
    invalidates: ({ appId }) => [apps, oneApp(appId)],
    // The reverse of `addToFavorite`: here the single app is named and the list is not.
    originHandles: ({ appId }) => [oneApp(appId)],
  }),
  selectAppLocation: defineContract({
    channel: "select-app-location",
    input: z.object({ defaultPath: z.string().optional() }),
    output: z.object({ path: textOrNull, canceled: z.boolean() }),
  }),
  checkAppName: defineContract({
    channel: "check-app-name",
    input: z.object({ appName: z.string() }),
    output: z.object({ exists: z.boolean(), message: z.string().optional() }),
  }),
  searchApps: defineContract({
    channel: "search-app",
    input: z.string(),
    output: z.array(appSearchHitSchema),
  }),
  updateAppCommands: defineContract({
    channel: "update-app-commands",
    input: z.object({
      appId: z.number(),
      installCommand: textOrNull,
      startCommand: textOrNull,
      previewUrl: textOrNull,
    }),
    output: z.void(),
    // The input requires all three texts, so changing one means sending the other two again; a
    // null for them is a value, not "leave as it is".
    invalidates: ({ appId }) => [apps, oneApp(appId)],
  }),
  selectAppForPreview: defineContract({
    channel: "select-app-for-preview",
    input: z.object({ appId: z.number().nullable() }),
    output: z.void(),
  }),
  getCurrentCommitHash: defineContract({
    channel: "app:get-current-commit-hash",
    input: appRefSchema,
    output: z.object({ commitHash: textOrNull }),
  }),
  saveAppScreenshot: defineContract({
    channel: "app:save-screenshot",
    input: z.object({ appId: z.number(), dataUrl: z.string(), commitHash: z.string() }),
    output: z.void(),
  }),
  listAppScreenshots: defineContract({
    channel: "app:list-screenshots",
    input: appRefSchema,
    output: z.object({
      screenshots: z.array(z.object({ commitHash: z.string(), url: z.string() })),
    }),
  }),
  listAppThumbnails: defineContract({
    channel: "app:list-thumbnails",
    input: z.object({ appIds: z.array(z.number()) }),
    output: z.object({
      thumbnails: z.array(z.object({ appId: z.number(), thumbnailUrl: textOrNull })),
    }),
  }),
};
