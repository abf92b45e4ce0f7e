/*
 * Copies the settings and the database into one folder per backup, next to a manifest that says
 * what was copied. At start the noted version is compared with the running one; a difference leads
 * to a backup, then the new version is noted, then surplus backups are deleted. Listing and
 * deleting rely on the manifests alone, so a folder without a readable one is left out of both.
 * Creating a backup throws when it fails, while listing, cleaning up and checksums log their
 * errors and carry on.
 */
import { existsSync } from "node:fs";
import { copyFile, mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { z } from "zod";
import { ErrorKind, VelkrinStudioError, errorMessage } from "#bridge/shared/errors.ts";
import { sha256OfFile } from "#host/base/sha256-of-file.ts";
import { writeWholeFile } from "#host/base/write-whole-file.ts";
import { copyLiveDatabase } from "./database/copy.ts";
import { createLogger } from "#host/base/logging.ts";
import { getUserDataPath } from "./user-data.ts";

const logger = createLogger("backup_manager");

/**
 * Checked on reading as well as used for the type. A null checksum has several meanings: the file
 * was not there, its checksum is not yet noted, or it could not be computed. `files` tells the
 * first case from the others.
 */
const manifestSchema = z.object({
  /** The application that made the backup. */
  version: z.string(),
  timestamp: z.iso.datetime(),
  reason: z.string(),
  /** What was there to copy. */
  files: z.object({ settings: z.boolean(), database: z.boolean() }),
  /** SHA-256 of the copies. */
  checksums: z.object({ settings: z.string().nullable(), database: z.string().nullable() }),
});
export type BackupManifest = z.output<typeof manifestSchema>;

/** The second name is that of older versions. */
const manifestNames = ["manifest.json", "backup.json"];

/**
 * Keeps copies of the settings and of the database. Start-up calls `initialize` before the database
 * is opened, so that every upgrade leaves behind what the older version worked with.
 */
export class BackupManager {
  /**
   * Counts all readable backups together, whatever their version or reason, so manual ones can
   * push out those of upgrades.
   */
  readonly maxBackups = 5;
  readonly settingsFilePath: string;
  readonly dbFilePath: string;
  readonly userDataPath: string;
  readonly backupBasePath: string;
  readonly #version: string;

  constructor(options: {
    settingsFile: string;
    dbFile: string;
    /** The version of the running application. */
    version: string;
    userData?: string;
  }) {
    this.settingsFilePath = options.settingsFile;
    this.dbFilePath = options.dbFile;
    this.userDataPath = options.userData ?? getUserDataPath();
    this.backupBasePath = join(this.userDataPath, "backups");
    this.#version = options.version;
  }

  /** Backs up after an upgrade. The new version is noted only then: a failure is tried again. */
  async initialize(): Promise<void> {
    logger.info("Initializing backup system...");
    logger.info(
      `Backup system paths - UserData: ${this.userDataPath}, Backups: ${this.backupBasePath}`,
    );
    const last = await this.getLastRunVersion();
    // Without a noted version there is nothing to compare with, so this start only notes its own.
    if (last === null) {
      await this.saveCurrentVersion(this.#version);
      logger.info("No previous version found, skipping backup");
      return;
    }
    // Versions are compared for equality, not for order: going back to an older version makes a
    // backup too.
    if (last === this.#version) {
      logger.info(`No version upgrade detected. Current version: ${last}`);
      return;
    }
    logger.info(`Version upgrade detected: ${last} → ${this.#version}`);
    const { addChecksums } = await this.#createBackup("pre-migration");
    // Reached only when the backup succeeded, since `#createBackup` throws otherwise. Noting the
    // version earlier would make the next start take the upgrade as done and skip the backup.
    await this.saveCurrentVersion(this.#version);
    await this.cleanupOldBackups();
    logger.info("Backup system initialized successfully");
    // Checksums take longer than the copies, and the start need not wait for them.
    void addChecksums();
  }

  /** Returns the folder of the new backup. */
  async createBackup(reason = "manual"): Promise<string> {
    const { folder, addChecksums } = await this.#createBackup(reason);
    await addChecksums();
    return folder;
  }

  /**
   * Makes the folder, copies both files and writes a manifest without checksums. The caller gets a
   * function that adds them, and decides whether to wait for it: `createBackup` does, `initialize`
   * does not.
   */
  async #createBackup(reason: string) {
    const name = this.#freeName(reason, new Date().toISOString());
    const folder = join(this.backupBasePath, name);
    logger.info(`Creating backup: ${name} (reason: ${reason})`);
    try {
      await mkdir(folder, { recursive: true });
      const settings = await this.#copy("Settings", this.settingsFilePath, folder, copyFile);
      const database = await this.#copy("Database", this.dbFilePath, folder, (from, to) =>
        this.backupSQLiteDatabase(from, to),
      );
      const manifest: BackupManifest = {
        version: this.#version,
        timestamp: new Date().toISOString(),
        reason,
        files: { settings: settings !== null, database: database !== null },
        checksums: { settings: null, database: null },
      };
      // Reads `manifest` when called, so the same function first writes null checksums and later
      // the real ones. The backup can be listed from the first writing on.
      const writeManifest = () =>
        writeWholeFile(join(folder, "manifest.json"), JSON.stringify(manifest, null, 2));
      await writeManifest();
      logger.info(`Backup created successfully: ${name}`);
      // Failures in here end in the log: `getFileChecksum` turns its errors into null, and a
      // failed writing is caught. That lets `initialize` drop the promise without an unhandled
      // rejection.
      const addChecksums = async () => {
        manifest.checksums = {
          settings: settings && (await this.getFileChecksum(settings)),
          database: database && (await this.getFileChecksum(database)),
        };
        await writeManifest().catch((error: unknown) =>
          logger.warn("Could not note the checksums of a backup:", error),
        );
      };
      return { folder, addChecksums };
    } catch (error) {
      logger.error("Backup failed:", error);
      // The whole folder goes, including a copy that did succeed, so no half backup stays. `force`
      // covers a folder that was never made, and a failed removal is only logged, so that the
      // first error is the one thrown.
      await rm(folder, { recursive: true, force: true }).catch((failure: unknown) =>
        logger.error("Failed to clean up backup directory:", failure),
      );
      const message = `Backup creation failed: ${errorMessage(error)}`;
      throw new VelkrinStudioError(message, ErrorKind.External, { cause: error });
    }
  }

  /** One backup a day and reason has the plain date in its name, further ones the time as well. */
  #freeName(reason: string, now: string): string {
    // Each character that could trouble a file name becomes a dash: "before: import" gives
    // "before--import". The manifest keeps the reason as it was given.
    const suffix = reason.replaceAll(/[^A-Za-z0-9_-]/g, "-") || "pre-migration";
    const name = (date: string) => `v${this.#version}_${date}_${suffix}`;
    const daily = name(now.slice(0, 10));
    // Colons and dots are replaced in the longer form: 10:20:30.123Z becomes 10-20-30-123Z.
    return existsSync(join(this.backupBasePath, daily))
      ? name(now.replaceAll(/[:.]/g, "-"))
      : daily;
  }

  /** Returns the copy, or null where there is nothing to copy. */
  async #copy(
    what: string,
    file: string,
    folder: string,
    copy: (from: string, to: string) => Promise<void>,
  ): Promise<string | null> {
    if (!existsSync(file)) {
      logger.debug(`${what} file not found, skipping: ${file}`);
      return null;
    }
    // The copy keeps the file name of its source, so the names in a backup follow the paths given
    // to the constructor.
    const target = join(folder, basename(file));
    await copy(file, target);
    logger.info(`${what} backed up successfully`);
    return target;
  }

  /**
   * Logs and throws again, so that `#createBackup` removes the folder.
   */
  async backupSQLiteDatabase(source: string, destination: string): Promise<void> {
    try {
      await copyLiveDatabase(source, destination);
    } catch (error) {
      logger.error("Database backup failed:", error);
      throw error;
    }
  }

  /** The readable backups, newest first. */
  async listBackups(): Promise<(BackupManifest & { name: string })[]> {
    try {
      const entries = await readdir(this.backupBasePath, { withFileTypes: true });
      const folders = entries.filter((entry) => entry.isDirectory());
      // `#readBackup` gives null instead of rejecting, so one damaged folder can't spoil the whole
      // list.
      const backups = await Promise.all(folders.map(({ name }) => this.#readBackup(name)));
      return backups
        .filter((backup) => backup !== null)
        .toSorted((a, b) => Date.parse(b.timestamp) - Date.parse(a.timestamp));
    } catch (error) {
      logger.error("Failed to list backups:", error);
      // A missing backups folder ends here as well, so before the first backup the list is empty.
      return [];
    }
  }

  async #readBackup(name: string) {
    const files = manifestNames.map((file) => join(this.backupBasePath, name, file));
    try {
      // Where both manifests exist, the first name in `manifestNames` wins.
      const text = await readFile(files.find((file) => existsSync(file)) ?? "", "utf8");
      // The folder's real name comes last in the object, as `cleanupOldBackups` builds the path it
      // deletes from it.
      return { ...manifestSchema.parse(JSON.parse(text)), name };
    } catch {
      logger.warn(`Invalid backup found: ${name}`);
      return null;
    }
  }

  /** Never deletes a folder that it can't read as a backup. */
  async cleanupOldBackups(): Promise<void> {
    try {
      // The list is newest first, so what follows the first five is the oldest: of seven backups
      // the last two go.
      const old = (await this.listBackups()).slice(this.maxBackups);
      if (old.length === 0) return;
      logger.info(`Cleaning up ${old.length} old backups (keeping ${this.maxBackups} most recent)`);
      // One after the other: a removal that fails ends the loop, and the rest waits for a later
      // call.
      for (const { name } of old) await rm(join(this.backupBasePath, name), { recursive: true });
    } catch (error) {
      logger.error("Failed to clean up old backups:", error);
    }
  }

  async getFileChecksum(path: string): Promise<string | null> {
    try {
      return await sha256OfFile(path);
    } catch (error) {
      logger.error(`Failed to calculate checksum for ${path}:`, error);
      return null;
    }
  }

  /**
   * Null stands for a version file that is missing or can't be read; `initialize` treats both as a
   * first start.
   */
  async getLastRunVersion(): Promise<string | null> {
    try {
      return (await readFile(this.#versionFile, "utf8")).trim();
    } catch {
      return null;
    }
  }

  async saveCurrentVersion(version: string): Promise<void> {
    // On a first start the folder may not exist yet, and writing the file would fail.
    await mkdir(this.userDataPath, { recursive: true });
    await writeFile(this.#versionFile, version);
  }

  get #versionFile(): string {
    return join(this.userDataPath, ".last_version");
  }
}
