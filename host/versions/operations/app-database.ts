import { and, eq, gt, inArray } from "drizzle-orm";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { updateApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { createLogger } from "#host/base/logging.ts";
import type { NeonBranch } from "#host/cloud/app-links.ts";
import {
  deleteNeonBranch,
  deletePreservedBranches,
  getNeonConnectionUri,
  preservedName,
  restoreNeonBranch,
} from "#host/cloud/neon/branches.ts";
import { setDbPushDisabledEnv, writeDatabaseUrlEnv } from "#host/cloud/neon/env-vars.ts";
import {
  formatNeonError,
  isNeonRetentionWindowError,
  neonRetentionWindowText,
} from "#host/cloud/neon/errors.ts";
import { createPreviewBranch } from "#host/cloud/neon/link.ts";
import { statusOf } from "#host/cloud/rate-limit.ts";
import { countNeonRowsSince } from "#host/cloud/neon/rows-since.ts";
import { storeDbTimestampAtCurrentVersion } from "#host/cloud/neon/timestamps.ts";
import {
  type AppRecord,
  chats,
  db,
  type MessageRow,
  messages,
  versions,
} from "#host/core/database/index.ts";

const log = createLogger("version_handlers");

const checkConnection = "Please check your app's database connection before relying on its data.";

/** The Neon database of an app, which follows its code to another version. */
export class AppDatabase {
  readonly #appId: number;
  readonly #appPath: string;
  readonly #development: NeonBranch;
  #preview: NeonBranch | null;

  /** Null for an app without one. */
  static of(app: AppRecord): AppDatabase | null {
    const { neonProjectId: projectId, neonDevelopmentBranchId: branchId } = app;
    return projectId && branchId ? new AppDatabase(app, { projectId, branchId }) : null;
  }

  private constructor(app: AppRecord, development: NeonBranch) {
    this.#appId = app.id;
    this.#appPath = resolveAppDirectory(app);
    this.#development = development;
    this.#preview = app.neonPreviewBranchId
      ? { ...development, branchId: app.neonPreviewBranchId }
      : null;
  }

  /** Lets a later restore of the current version bring back the data as they are now. */
  async markCurrentVersion(): Promise<void> {
    await storeDbTimestampAtCurrentVersion({ appId: this.#appId });
  }

  /** How many rows `restore` would lose apart from those of an answer; null when that is not known. */
  async countRowsSince({ databaseTransaction }: MessageRow): Promise<number | null> {
    if (!databaseTransaction) return null;
    return countNeonRowsSince(this.#development, databaseTransaction).catch(() => null);
  }

  /** Brings back the data of a time, if it is known. A failure is returned as a warning. */
  async restore(timestamp: string | null | undefined, preRestoreHead: string) {
    const warnings: string[] = [];
    let isRestored = false;
    try {
      if (timestamp) await this.#restoreDevelopmentBranch(timestamp, preRestoreHead);
      isRestored = Boolean(timestamp);
    } catch (error) {
      warnings.push(this.#describeRestoreFailure(error));
    }
    try {
      await this.#reconnectDevelopmentBranch();
    } catch (error) {
      warnings.push(
        `Restored your code to this version, but could not switch the app's database connection back to the development branch: ${formatNeonError(error)}. ${checkConnection}`,
      );
    }
    return { isRestored, warnings };
  }

  /** Connects the app to a copy of the version's data. Returns a warning when that fails. */
  async enterPreview(version: string): Promise<string | null> {
    if (!this.#preview) return null;
    try {
      await setDbPushDisabledEnv({ appPath: this.#appPath, disabled: true });
      const timestamp = this.timeOf(version);
      // Without data of its own, it must not go on showing those of the version before it.
      if (!timestamp) return await this.#fallBackToDevelopmentBranch(null);
      const sourceBranchId = this.#development.branchId;
      const goBack = () => restoreNeonBranch({ ...this.#preview!, sourceBranchId, timestamp });
      await goBack().catch(async (error: unknown) => {
        if (statusOf(error) !== 404) throw error;
        // A restore has deleted it.
        this.#preview = await createPreviewBranch(this.#appId, this.#development);
        await goBack();
      });
      await this.#connect(this.#preview);
      log.info(`App ${this.#appId} uses the preview branch, as of ${timestamp}`);
      return null;
    } catch (error) {
      return this.#fallBackToDevelopmentBranch(this.#describeRestoreFailure(error));
    }
  }

  async leavePreview(): Promise<void> {
    if (this.#preview) await this.#reconnectDevelopmentBranch();
  }

  async #fallBackToDevelopmentBranch(warning: string | null): Promise<string | null> {
    try {
      await this.#connectDevelopmentBranch();
      return warning;
    } catch (error) {
      return `Restored your code to this version, but the database could not be switched and we were unable to confirm which database branch your app is connected to: ${formatNeonError(error)}. ${checkConnection}`;
    }
  }

  async #reconnectDevelopmentBranch(): Promise<void> {
    await this.#connectDevelopmentBranch();
    await setDbPushDisabledEnv({ appPath: this.#appPath, disabled: false });
  }

  /** Another branch was active, perhaps production: the chat's SQL must not go on to run there. */
  async #connectDevelopmentBranch(): Promise<void> {
    await this.#connect(this.#development);
    updateApp(this.#appId, { neonActiveBranchId: this.#development.branchId });
  }

  async #connect(branch: NeonBranch): Promise<void> {
    const connectionUri = await getNeonConnectionUri(branch);
    await writeDatabaseUrlEnv({ appPath: this.#appPath, connectionUri });
  }

  async #restoreDevelopmentBranch(timestamp: string, preRestoreHead: string): Promise<void> {
    const { parentId } = await restoreNeonBranch({
      ...this.#development,
      sourceBranchId: this.#development.branchId,
      timestamp,
      preserveUnderName: preservedName(preRestoreHead),
    });
    // Later timestamps belong to data that no longer exist.
    db.update(versions)
      .set({ neonDbTimestamp: null })
      .where(and(eq(versions.appId, this.#appId), gt(versions.neonDbTimestamp, timestamp)))
      .run();
    const chatsOfApp = db.select({ id: chats.id }).from(chats).where(eq(chats.appId, this.#appId));
    db.update(messages)
      .set({ databaseTime: null })
      .where(and(inArray(messages.chatId, chatsOfApp), gt(messages.databaseTime, timestamp)))
      .run();
    if (!parentId) throw new VelkrinStudioError("Preserve branch ID not found", ErrorKind.NotFound);
    const fail = (error: unknown) =>
      log.error(`Failed to delete preserve branch ${parentId}:`, error);
    // It belongs to the former state now, which could never be deleted because of it. The next
    // preview creates it anew.
    if (this.#preview) await deleteNeonBranch(this.#preview).catch(fail);
    // Not awaited, since it takes a while.
    deletePreservedBranches(this.#development.projectId, parentId).catch(fail);
  }

  /** When the data were last those of the version. */
  timeOf(version: string): string | null | undefined {
    const isVersion = and(eq(versions.appId, this.#appId), eq(versions.commitHash, version));
    return db.select().from(versions).where(isVersion).get()?.neonDbTimestamp;
  }

  #describeRestoreFailure(error: unknown): string {
    const text = formatNeonError(error);
    log.error(`Failed to restore the database of app ${this.#appId}: ${text}`);
    if (!isNeonRetentionWindowError(error))
      return `Could not restore the database because of an error: ${text}`;
    const window = neonRetentionWindowText(error);
    return `Restored your code to this version, but the database could not be restored: this version is older than your database's restore window${window ? ` (${window})` : ""}. Neon's free plan only keeps a limited window of database history, so this snapshot has expired. Your current database was left unchanged.`;
  }
}
