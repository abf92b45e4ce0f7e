/*
 * Deletes a collection in one transaction, after a check that it exists.
 */
import { eq } from "drizzle-orm";
import { appCollectionContracts } from "#bridge/contracts/app-collection.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { appCollections, db } from "#host/core/database/index.ts";
import { assertCollectionExists, emptyCollection } from "./collections.ts";

/** The apps of the collection stay. */
export function registerDeleteCollection(): void {
  registerContractHandler(appCollectionContracts.delete, (_event, id) =>
    db.transaction(() => {
      assertCollectionExists(id);
      // Apps are released before the row goes, so that none is left pointing to a collection that
      // is gone.
      emptyCollection(id);
      db.delete(appCollections).where(eq(appCollections.id, id)).run();
    }),
  );
}
