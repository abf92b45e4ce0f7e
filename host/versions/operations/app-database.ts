import { and, eq, gt, or, sql } from "drizzle-orm";
import type { DataReturn } from "#bridge/shared/data-return.ts";
import {
  ErrorKind,
  isVelkrinStudioError,
  notFoundError,
  type VelkrinStudioError,
} from "#bridge/shared/errors.ts";
import { loadApp, updateApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { createLogger } from "#host/base/logging.ts";
import { withTimeLimit } from "#host/base/time-limit.ts";
import type { NeonBranch } from "#host/cloud/app-links.ts";
import {
  deleteNeonBranch,
  deletePreservedBranches,
  getNeonConnectionUri,
  ignoreNotFound,
  preservedName,
  restoreNeonBranch,
} from "#host/cloud/neon/branches.ts";
import {
  assertEnvLocalCounts,
  readOwnDatabaseUrl,
  setDbPushDisabledEnv,
  usesForeignDatabase,
  writeDatabaseUrlEnv,
} from "#host/cloud/neon/env-vars.ts";
import {
  formatNeonError,
  isNeonRetentionWindowError,
  neonRetentionWindowText,
} from "#host/cloud/neon/errors.ts";
import { createPreviewBranch, returnToDevelopment } from "#host/cloud/neon/link.ts";
import { findNeonChangesSince, type OwnTransactions } from "#host/cloud/neon/changed-since.ts";
import {
  type NeonMoment,
  noteReturn,
  readNeonMoment,
  storeMomentOfVersion,
} from "#host/cloud/neon/timestamps.ts";
import { waitForService } from "#host/cloud/wait-for-service.ts";
import { type AppRecord, db, versions } from "#host/core/database/index.ts";
import { forgetLaterSql, nameLaterChats } from "./forgotten-sql.ts";

const log = createLogger("version_handlers");

const checkConnection = "Please check your app's database connection before relying on its data.";

const copyNote =
  "The app works with a copy of this version's data. What you enter in it is not kept.";
const noCopyNote = "The app works with its present data again. What you enter in it is kept.";

/** So long the user waits to hear what would be lost, before he is told of any rows. */
const countingMs = 20_000;

const isGone = (error: unknown): error is VelkrinStudioError =>
  isVelkrinStudioError(error) && error.kind === ErrorKind.NotFound;

/** A time of the database, with the transaction after which all changes are newer; null if not known. */
export interface DataMoment {
  time: string;
  transaction: string | null;
  own?: OwnTransactions | undefined;
  /** For a version: later data belong to work that came after it, also while it is the newest. */
  isLeft?: boolean | undefined;
}

/** The Neon database of an app, which follows its code to another version. */
export class AppDatabase {
  readonly #appId: number;
  readonly #appPath: string;
  readonly #development: NeonBranch;
  readonly #preview: NeonBranch | null;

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

  /** For `markCurrentVersion`. */
  readMoment(): Promise<NeonMoment> {
    return readNeonMoment(this.#development);
  }

  /** Lets a later restore of the current version bring back the data of the moment. */
  async markCurrentVersion(moment: NeonMoment): Promise<void> {
    await storeMomentOfVersion(loadApp(this.#appId), moment);
  }

  /** What `restore` would lose. */
  async findChangesSince({
    transaction,
    own,
  }: DataMoment): Promise<NonNullable<DataReturn["lost"]>> {
    const unknown = { rows: null, objects: [] };
    if (!transaction) return unknown;
    const finding = findNeonChangesSince(this.#development, transaction, own);
    return withTimeLimit(finding, countingMs).catch(() => unknown);
  }

  /** The other chats whose SQL `restore` would take back with that of an answer in this one. */
  nameLaterChats({ time }: DataMoment, chatId: number): string[] {
    return nameLaterChats(chatId, this.#pastOf(time));
  }

  #pastOf(time: string) {
    return { appId: this.#appId, time, database: this.#development.branchId };
  }

  /** Brings back the data of a time, if there is one. A failure is returned as a warning. */
  async restore(timestamp: string | undefined, preRestoreHead: string) {
    const warnings: string[] = [];
    let isRestored = false;
    try {
      if (timestamp) await this.#restoreDevelopmentBranch(timestamp, preRestoreHead);
      isRestored = Boolean(timestamp);
      if (isRestored && (await usesForeignDatabase(this.#appPath)))
        warnings.push("Only Neon's data went back: the database that the app uses stays as it is.");
    } catch (error) {
      warnings.push(this.#describeRestoreFailure(error));
    }
    warnings.push(...(await this.leavePreview()));
    return { isRestored, warnings };
  }

  /** Connects the app to a copy of a version's data, if there are any. Returns what the user should know. */
  async enterPreview(timestamp: string | undefined): Promise<string | null> {
    try {
      await setDbPushDisabledEnv({ appPath: this.#appPath, disabled: true });
      const wasOnCopy = Boolean(await readOwnDatabaseUrl(this.#appPath));
      // Without data of its own, it must not go on showing those of the version before it.
      if (!timestamp) return await this.#fallBackToDevelopmentBranch(wasOnCopy ? noCopyNote : null);
      if (await usesForeignDatabase(this.#appPath)) return null;
      await assertEnvLocalCounts(this.#appPath);
      const ownUri = await getNeonConnectionUri(this.#development);
      const preview = await this.#fillPreviewBranch(timestamp);
      const connectionUri = await getNeonConnectionUri(preview);
      await writeDatabaseUrlEnv({ appPath: this.#appPath, connectionUri, ownUri });
      log.info(`App ${this.#appId} uses the preview branch, as of ${timestamp}`);
      return wasOnCopy ? null : copyNote;
    } catch (error) {
      return this.#fallBackToDevelopmentBranch(this.#describeRestoreFailure(error));
    }
  }

  async #fillPreviewBranch(timestamp: string): Promise<NeonBranch> {
    const fill = async (preview: NeonBranch) => {
      const sourceBranchId = this.#development.branchId;
      await restoreNeonBranch({ ...preview, sourceBranchId, timestamp });
      return preview;
    };
    // A restore has deleted it, or somebody else.
    const filled = this.#preview && (await fill(this.#preview).catch(ignoreNotFound));
    return filled ?? fill(await createPreviewBranch(this.#appId, this.#development));
  }

  async #fallBackToDevelopmentBranch(warning: string | null): Promise<string | null> {
    try {
      const note = await this.#connectDevelopmentBranch();
      return [warning, note].filter(Boolean).join("\n") || null;
    } catch (error) {
      return `Restored your code to this version, but the database could not be switched and we were unable to confirm which database branch your app is connected to: ${formatNeonError(error)}. ${checkConnection}`;
    }
  }

  /** Returns a warning when the branch is gone or out of reach, which keeps nobody from his code. */
  async leavePreview(): Promise<string[]> {
    const note = await this.#connectDevelopmentBranch().catch((error: unknown) => {
      log.error(`App ${this.#appId} could not return to its database:`, error);
      return isGone(error)
        ? error.message
        : `Could not switch the app's database connection back to the development branch: ${formatNeonError(error)}. ${checkConnection}`;
    });
    await setDbPushDisabledEnv({ appPath: this.#appPath, disabled: false });
    return note ? [note] : [];
  }

  /**
   * Another branch was active, perhaps production: the chat's SQL must not go on to run there. Returns what
   * the user is told of that.
   */
  async #connectDevelopmentBranch(): Promise<string | null> {
    const finding = waitForService("neon", getNeonConnectionUri(this.#development));
    const connectionUri = await finding.catch(async (error: unknown) => {
      const own = isGone(error) ? undefined : await readOwnDatabaseUrl(this.#appPath);
      if (!own) throw error;
      return own;
    });
    await writeDatabaseUrlEnv({ appPath: this.#appPath, connectionUri });
    const app = loadApp(this.#appId);
    const { branchId } = this.#development;
    if ((app.neonActiveBranchId ?? branchId) === branchId) {
      updateApp(app.id, { neonActiveBranchId: branchId });
      return null;
    }
    const warning = await returnToDevelopment(app, branchId);
    const note =
      "The development branch of the database is active now, and no longer the one that you had chosen.";
    return [note, warning].filter(Boolean).join("\n");
  }

  async #restoreDevelopmentBranch(timestamp: string, preRestoreHead: string): Promise<void> {
    const { projectId } = this.#development;
    const fail = (error: unknown) => log.error("Failed to delete a branch:", error);
    // A preview's branch would go over to the former state, which could never be deleted then. The
    // next preview creates it anew.
    if (this.#preview) await deleteNeonBranch(this.#preview).catch(fail);
    // A plan allows so many branches, and the restore adds one.
    await deletePreservedBranches(projectId).catch(fail);
    const { parentId } = await restoreNeonBranch({
      ...this.#development,
      sourceBranchId: this.#development.branchId,
      timestamp,
      preserveUnderName: preservedName(preRestoreHead),
    });
    // Later timestamps belong to data that no longer exist.
    db.update(versions)
      .set({ neonDbTimestamp: null })
      .where(
        and(
          or(
            eq(versions.appId, this.#appId),
            sql`${versions.neonDbOrigin} ->> 'branchId' = ${this.#development.branchId}`,
          ),
          gt(versions.neonDbTimestamp, timestamp),
        ),
      )
      .run();
    noteReturn(this.#development.branchId);
    forgetLaterSql(this.#pastOf(timestamp));
    if (!parentId) throw notFoundError("Preserve branch ID not found");
    // Neon refuses it for a while.
    const retry = { retryBranchWithChildError: true };
    deleteNeonBranch({ projectId, branchId: parentId }, retry).catch(fail);
  }

  /** When the data were last those of the version. */
  momentOf(version: string): DataMoment | null {
    const isVersion = and(eq(versions.appId, this.#appId), eq(versions.commitHash, version));
    const { neonDbTimestamp: time, neonDbOrigin } =
      db.select().from(versions).where(isVersion).get() ?? {};
    // Another project that the app was connected to has another past.
    if (!time || (neonDbOrigin && neonDbOrigin.projectId !== this.#development.projectId))
      return null;
    const isOwn = neonDbOrigin?.branchId === this.#development.branchId;
    const { transaction, isLeft } = isOwn ? neonDbOrigin : { transaction: null };
    return { time, transaction, isLeft };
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
