/*
 * Moves apps into a collection, or out of any if the collection is null. The check and the move
 * share a transaction.
 */
import { appCollectionContracts } from "#bridge/contracts/app-collection.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { db } from "#host/core/database/index.ts";
import { assertCollectionExists, putIntoCollection } from "./collections.ts";

export function registerAssignApps(): void {
  registerContractHandler(appCollectionContracts.assignApps, (_event, { collectionId, appIds }) => {
    // Returns before the check, so an empty list succeeds even for an unknown collection.
    if (appIds.length === 0) return;
    db.transaction(() => {
      if (collectionId !== null) assertCollectionExists(collectionId);
      putIntoCollection(collectionId, appIds);
    });
  });
}
