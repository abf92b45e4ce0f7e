/*
 * Stores the user's marks on a version, a favorite flag and a note, in one row per app and commit.
 * Both handlers go through the same upsert, each passing just the field it changes.
 */
import { type VersionMetadata, versionContracts } from "#bridge/contracts/version.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { notFoundError } from "#bridge/shared/errors.ts";
import { db, versions } from "#host/core/database/index.ts";
import { gitCommitExists } from "#host/git/index.ts";
import { requireRepository } from "../repository.ts";

export function registerVersionMetadata(): void {
  registerContractHandler(versionContracts.setVersionFavorite, (_event, input) =>
    upsertVersionMetadata(input, { isFavorite: input.isFavorite }),
  );
  // A note of blanks only, such as "   ", is stored as null, the same as no note.
  registerContractHandler(versionContracts.setVersionNote, (_event, input) =>
    upsertVersionMetadata(input, { note: input.note?.trim() || null }),
  );
}

async function upsertVersionMetadata(
  { appId, versionId }: { appId: number; versionId: string },
  change: Partial<Omit<VersionMetadata, "oid">>,
): Promise<VersionMetadata> {
  // As the log spells it, or the row would never be found again.
  const commitHash = versionId.toLowerCase();
  if (!(await gitCommitExists({ path: requireRepository(appId), commitHash })))
    throw notFoundError("Version not found");
  // On a conflict only the given field and the time are set, so marking a favorite keeps an
  // existing note and the other way round.
  const { isFavorite, note } = db
    .insert(versions)
    .values({ appId, commitHash, ...change })
    .onConflictDoUpdate({
      target: [versions.appId, versions.commitHash],
      set: { ...change, updatedAt: new Date() },
    })
    .returning()
    .get();
  // The id goes back as the window spelled it, even if the row holds it in lower case.
  return { oid: versionId, isFavorite, note };
}
