import { eq } from "drizzle-orm";
import { type VersionRecord, versionContracts } from "#bridge/contracts/version.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { maxListedVersions } from "#bridge/shared/git-ref.ts";
import { findApp } from "#host/apps/app-records.ts";
import { resolveAppDirectory } from "#host/apps/names.ts";
import { db, versions } from "#host/core/database/index.ts";
import { gitLog } from "#host/git/index.ts";
import { hasRepository } from "../repository.ts";

export function registerListVersions(): void {
  registerContractHandler(versionContracts.listVersions, (_event, { appId, ref }) =>
    listVersions(appId, ref),
  );
}

async function listVersions(appId: number, ref?: string): Promise<VersionRecord[]> {
  const app = findApp(appId);
  const path = app && resolveAppDirectory(app);
  if (!path || !hasRepository(path)) return [];

  const log = await gitLog({ path, ref, depth: maxListedVersions });
  const rows = db.select().from(versions).where(eq(versions.appId, appId)).all();
  const rowsByCommit = new Map(rows.map((row) => [row.commitHash, row]));
  return log.map(({ oid, commit }) => {
    const row = rowsByCommit.get(oid);
    return {
      oid,
      message: commit.message,
      timestamp: commit.author.timestamp,
      isFavorite: row?.isFavorite ?? false,
      note: row?.note ?? null,
      ...(row && { dbTimestamp: row.neonDbTimestamp }),
    };
  });
}
