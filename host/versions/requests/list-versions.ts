import { eq } from "drizzle-orm";
import {
  type VersionMetadata,
  type VersionRecord,
  versionContracts,
} from "#bridge/contracts/version.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { notFoundError } from "#bridge/shared/errors.ts";
import { maxListedVersions } from "#bridge/shared/git-ref.ts";
import { findApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { db, versions } from "#host/core/database/index.ts";
import { gitLog } from "#host/git/history.ts";
import { gitCommitExists } from "#host/git/refs.ts";
import { remoteOfApp } from "#host/github/repository/link.ts";
import { hasRepository, requireRepository } from "../repository.ts";

/** In characters. A row shows three lines of it, and the page would lay out megabytes for them. */
const longestMessage = 2_000;

/** Handles the requests on the list of an app's versions, and on the user's marks in it. */
export function registerListVersions(): void {
  registerContractHandler(versionContracts.listVersions, (_event, { appId, ref }) =>
    listVersions(appId, ref),
  );
  registerContractHandler(versionContracts.setVersionFavorite, (_event, input) =>
    upsertVersionMetadata(input, { isFavorite: input.isFavorite }),
  );
  registerContractHandler(versionContracts.setVersionNote, (_event, input) =>
    upsertVersionMetadata(input, { note: input.note?.trim() || null }),
  );
}

async function listVersions(appId: number, ref?: string): Promise<VersionRecord[]> {
  const app = findApp(appId);
  const path = app && resolveAppDirectory(app);
  if (!path || !hasRepository(path)) return [];

  // Windows call the app's repository on GitHub "origin", whatever the user calls it.
  const [, ofRemote] = /^origin\/(.+)/.exec(ref ?? "") ?? [];
  const branch = ofRemote
    ? `refs/remotes/${await remoteOfApp(appId)}/${ofRemote}`
    : ref && `refs/heads/${ref}`;
  const log = await gitLog({ path, ref: branch, depth: maxListedVersions });
  const rows = db.select().from(versions).where(eq(versions.appId, appId)).all();
  const rowsByCommit = new Map(rows.map((row) => [row.commitHash, row]));
  return log.map(({ oid, commit }) => {
    const row = rowsByCommit.get(oid);
    return {
      oid,
      message: commit.message.slice(0, longestMessage),
      timestamp: commit.author.timestamp,
      isFavorite: row?.isFavorite ?? false,
      note: row?.note ?? null,
      ...(row && { dbTimestamp: row.neonDbTimestamp }),
    };
  });
}

async function upsertVersionMetadata(
  { appId, versionId }: { appId: number; versionId: string },
  change: Partial<Omit<VersionMetadata, "oid">>,
): Promise<VersionMetadata> {
  // As the log spells it, or the row would never be found again.
  const commitHash = versionId.toLowerCase();
  if (!(await gitCommitExists({ path: requireRepository(appId), commitHash })))
    throw notFoundError("Version not found");
  const { isFavorite, note } = db
    .insert(versions)
    .values({ appId, commitHash, ...change })
    .onConflictDoUpdate({
      target: [versions.appId, versions.commitHash],
      set: { ...change, updatedAt: new Date() },
    })
    .returning()
    .get();
  return { oid: versionId, isFavorite, note };
}
