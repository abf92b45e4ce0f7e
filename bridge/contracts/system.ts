import { z } from "zod";
import { defineContract, defineEvent } from "#bridge/shared/contract.ts";
import { performanceSnapshotSchema } from "#bridge/shared/performance-snapshot.ts";
import { foundFoldersOf, projectLists } from "./scopes.ts";

const textOrNull = z.string().nullable();

/** The JavaScript toolchain that runs the user's apps. */
const nodejsStatusSchema = z.object({
  nodeVersion: textOrNull,
  pnpmVersion: textOrNull,
  /** Where the user finds an installer. */
  nodeDownloadUrl: z.string(),
  /** Which Node.js is in use. */
  source: z.enum(["system", "managed", "custom"]).nullable(),
  nodePath: textOrNull,
  managedNodeInstalled: z.boolean(),
  managedNodeVersion: textOrNull,
  systemNodeTooOld: z.boolean(),
  /** There is a managed build for this platform. */
  managedNodeSupported: z.boolean(),
});
export type NodejsStatus = z.infer<typeof nodejsStatusSchema>;

const managedNodeInstallProgressSchema = z.object({
  phase: z.enum(["downloading", "verifying", "extracting", "installing", "done"]),
  percent: z.number().min(0).max(100),
});
export type ManagedNodeInstallProgress = z.infer<typeof managedNodeInstallProgressSchema>;

const systemDebugInfoSchema = z.object({
  nodeVersion: textOrNull,
  pnpmVersion: textOrNull,
  nodePath: textOrNull,
  telemetryId: z.string(),
  telemetryConsent: z.string(),
  telemetryUrl: z.string(),
  velkrinStudioVersion: z.string(),
  platform: z.string(),
  architecture: z.string(),
  /** The recent lines. */
  logs: z.string(),
  updaterLogs: textOrNull,
  selectedLanguageModel: z.string(),
});
export type SystemDebugInfo = z.infer<typeof systemDebugInfoSchema>;

const customAppsFolderInfoSchema = z.object({
  path: z.string(),
  /** The path is a folder that can be written. */
  isPathAvailable: z.boolean(),
  /** The user chose no other. */
  isPathDefault: z.boolean(),
});

const telemetryEventMessageSchema = z.object({
  eventName: z.string(),
  properties: z.record(z.string(), z.unknown()).optional(),
});
export type TelemetryEventMessage = z.infer<typeof telemetryEventMessageSchema>;

const forceCloseDetectedMessageSchema = z.object({
  performanceData: performanceSnapshotSchema
    .pick({
      timestamp: true,
      memoryUsageMB: true,
      cpuUsagePercent: true,
      systemMemoryUsageMB: true,
      systemMemoryTotalMB: true,
      systemCpuPercent: true,
    })
    .optional(),
  activeChatId: z.number().optional(),
});
export type ForceCloseDetectedMessage = z.infer<typeof forceCloseDetectedMessageSchema>;

const pickedFolder = z.object({ path: textOrNull, canceled: z.boolean() });

/** A request that says everything by its name. */
const order = (channel: string) => defineContract({ channel, input: z.void(), output: z.void() });

export const systemContracts = {
  minimizeWindow: order("window:minimize"),
  /** Restores a window that is maximised. */
  maximizeWindow: order("window:maximize"),
  closeWindow: order("window:close"),
  focusWindow: order("window:focus"),
  /** To be sent as the preview of an app goes: its next page would wait in the same process. */
  interruptStuckFrames: order("window:interrupt-stuck-frames"),
  getSystemPlatform: defineContract({
    channel: "get-system-platform",
    input: z.void(),
    output: z.string(),
  }),
  speakText: defineContract({
    channel: "system:speak-text",
    input: z.object({
      text: z.string().trim().min(1).max(20_000),
      language: z.string().trim().min(2).max(35).optional(),
    }),
    output: z.void(),
  }),
  stopSpeaking: order("system:stop-speaking"),
  getInitialLoadTelemetryContext: defineContract({
    channel: "get-initial-load-telemetry-context",
    input: z.void(),
    output: z.object({ isFirstSession: z.boolean() }),
  }),
  getSystemDebugInfo: defineContract({
    channel: "get-system-debug-info",
    input: z.void(),
    output: systemDebugInfoSchema,
  }),
  /** The version of this application. */
  getAppVersion: defineContract({
    channel: "get-app-version",
    input: z.void(),
    output: z.object({ version: z.string() }),
  }),
  getNodejsStatus: defineContract({
    channel: "nodejs-status",
    input: z.void(),
    output: nodejsStatusSchema,
  }),
  installPnpm: defineContract({
    channel: "install-pnpm",
    input: z.void(),
    output: z.object({ pnpmVersion: z.string() }),
  }),
  installManagedNode: defineContract({
    channel: "install-managed-node",
    input: z.void(),
    output: z.object({ nodeVersion: z.string() }),
  }),
  cancelManagedNodeInstall: order("cancel-managed-node-install"),
  removeManagedNode: order("remove-managed-node"),
  /** `path` is the folder that holds the node program, if the selected one or its "bin" does. */
  selectNodeFolder: defineContract({
    channel: "select-node-folder",
    input: z.void(),
    output: z.object({ ...pickedFolder.shape, selectedPath: textOrNull }),
  }),
  getNodePath: defineContract({
    channel: "get-node-path",
    input: z.void(),
    output: textOrNull,
  }),
  selectAppFolder: defineContract({
    channel: "select-app-folder",
    input: z.void(),
    output: z.object({ path: textOrNull, name: textOrNull }),
  }),
  getCustomAppsFolder: defineContract({
    channel: "get-custom-apps-folder",
    input: z.void(),
    output: customAppsFolderInfoSchema,
  }),
  selectCustomAppsFolder: defineContract({
    channel: "select-custom-apps-folder",
    input: z.void(),
    output: pickedFolder,
  }),
  /** Null returns to the default folder. */
  setCustomAppsFolder: defineContract({
    channel: "set-custom-apps-folder",
    input: textOrNull,
    output: z.void(),
    // Apps that were missing may be found, and the others are named by their whole paths from now on.
    invalidates: () => [{ family: "settings" }, ...projectLists, ...foundFoldersOf({})],
    originHandles: () => [{ family: "settings" }],
  }),
  openExternalUrl: defineContract({
    channel: "open-external-url",
    input: z.string(),
    output: z.void(),
  }),
  showItemInFolder: defineContract({
    channel: "show-item-in-folder",
    input: z.string(),
    output: z.void(),
  }),
  openFilePath: defineContract({
    channel: "open-file-path",
    input: z.string(),
    output: z.void(),
  }),
  /** Clears what the app has stored in the preview, such as logins and entries. */
  clearSessionData: defineContract({
    channel: "clear-session-data",
    input: z.object({ appId: z.number() }),
    output: z.void(),
  }),
  /** Returns the folders that it could not delete. */
  resetAll: defineContract({
    channel: "reset-all",
    input: z.void(),
    output: z.array(z.string()),
  }),
  reloadEnvPath: order("reload-env-path"),
  doesReleaseNoteExist: defineContract({
    channel: "does-release-note-exist",
    input: z.object({ version: z.string() }),
    output: z.object({ exists: z.boolean(), url: z.string().optional() }),
  }),
  uploadToSignedUrl: defineContract({
    channel: "upload-to-signed-url",
    input: z.object({ url: z.string(), contentType: z.string(), data: z.unknown() }),
    output: z.void(),
  }),
  /** Copies a picture of the focused window to the clipboard. */
  takeScreenshot: order("take-screenshot"),
  restartVelkrinStudio: order("restart-velkrinStudio"),
};

export const systemEvents = {
  telemetryEvent: defineEvent({
    channel: "telemetry:event",
    payload: telemetryEventMessageSchema,
  }),
  /** The previous run ended by force. */
  forceCloseDetected: defineEvent({
    channel: "force-close-detected",
    payload: forceCloseDetectedMessageSchema,
  }),
  managedNodeInstallProgress: defineEvent({
    channel: "managed-node:install-progress",
    payload: managedNodeInstallProgressSchema,
  }),
};
