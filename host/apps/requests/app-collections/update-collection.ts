/*
 * Renames a collection and, if a list of apps is given, makes these its members. All of it is one
 * transaction, so a name already taken leaves the members alone.
 */
import { eq } from "drizzle-orm";
import { appCollectionContracts } from "#bridge/contracts/app-collection.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { appCollections, db } from "#host/core/database/index.ts";
import {
  assertCollectionExists,
  checkedName,
  emptyCollection,
  putIntoCollection,
  withUniqueName,
} from "./collections.ts";

export function registerUpdateCollection(): void {
  registerContractHandler(appCollectionContracts.update, (_event, { id, name, appIds }) => {
    const changes = { name: checkedName(name), updatedAt: new Date() };
    withUniqueName(() =>
      db.transaction(() => {
        assertCollectionExists(id);
        db.update(appCollections).set(changes).where(eq(appCollections.id, id)).run();
        // No list keeps the members, while an empty one goes on and releases them all.
        if (!appIds) return;
        // Former members must leave first, because putIntoCollection only adds.
        emptyCollection(id);
        putIntoCollection(id, appIds);
      }),
    );
  });
}
