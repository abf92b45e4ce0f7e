/*
 * Connects the Google Drive contracts to the account, sign-in and project sync code. Account
 * requests deal with one shared sign-in, while project requests carry an `appId` that the sync
 * module looks up, throwing when there is no such project. The Workspace MCP servers follow the
 * account: they are set up after it connects and removed after it is deleted, and a rejection from
 * either step is logged without failing the request.
 */
import { googleDriveContracts } from "#bridge/contracts/google-drive.ts";
import { registerContractHandler as handle } from "#bridge/host/registrar.ts";
import type { AppServices } from "#host/apps/services.ts";
import { createLogger } from "#host/base/logging.ts";
import type { Shell } from "#host/desktop/types.ts";
import { deleteGoogleDriveAccount, readGoogleDriveAccount } from "./account.ts";
import { type GoogleTokens, missingGoogleSetting } from "./oauth.ts";
import {
  deleteProjectDriveFolder,
  requireDriveSyncProject,
  setProjectSyncEnabled,
  syncProjectWithDrive,
} from "./project-sync.ts";
import { connectGoogleDrive } from "./sign-in.ts";

const logger = createLogger("google_drive_handlers");

export interface DriveServices extends Pick<AppServices, "returnToBranch"> {
  shell: () => Pick<Shell, "openExternal">;
  /** The MCP servers that share the Google sign-in. The account does not depend on them. */
  workspaceServers: {
    provision(tokens: Omit<GoogleTokens, "id_token">): Promise<void>;
    remove(): Promise<void>;
  };
}

export function registerGoogleDriveHandlers(services: DriveServices): void {
  const { shell, workspaceServers } = services;
  handle(googleDriveContracts.getAccountStatus, () => {
    const account = readGoogleDriveAccount();
    return {
      connected: account !== undefined,
      email: account?.email ?? null,
      missingSetting: missingGoogleSetting(),
    };
  });
  handle(googleDriveContracts.connect, async () => {
    const { email, tokens } = await connectGoogleDrive((url) => shell().openExternal(url));
    // The account is already saved here, so servers that cannot be set up must not turn a finished
    // sign-in into an error.
    await workspaceServers.provision(tokens).catch((error: unknown) => {
      logger.error("Failed to provision Google Workspace MCP servers", error);
    });
    return { email };
  });
  handle(googleDriveContracts.disconnect, async () => {
    deleteGoogleDriveAccount();
    await workspaceServers.remove().catch((error: unknown) => {
      logger.error("Failed to remove Google Workspace MCP servers", error);
    });
  });

  handle(googleDriveContracts.getProjectSyncStatus, (_event, { appId }) => {
    const project = requireDriveSyncProject(appId);
    return {
      enabled: project.googleDriveSyncEnabled,
      folderId: project.googleDriveFolderId,
      folderName: project.googleDriveFolderName,
      lastSyncedAt: project.googleDriveLastSyncedAt,
    };
  });
  handle(googleDriveContracts.enableProjectSync, (_event, { appId }) => {
    // Must come first, as the sync refuses a project whose flag is off. If the sync then fails,
    // the flag stays on.
    setProjectSyncEnabled(appId, true);
    return syncProjectWithDrive(appId, services);
  });
  // Leaves the Drive folder and its stored id alone, so enabling again can go on with the same
  // folder. A sync under way has passed its check of the flag and runs on.
  handle(googleDriveContracts.disableProjectSync, (_event, { appId }) =>
    setProjectSyncEnabled(appId, false),
  );
  handle(googleDriveContracts.syncProjectNow, (_event, { appId }) =>
    syncProjectWithDrive(appId, services),
  );
  handle(googleDriveContracts.deleteProjectDriveFolder, (_event, { appId }) =>
    deleteProjectDriveFolder(appId),
  );
}
