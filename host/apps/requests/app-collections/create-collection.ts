/*
 * Creates a collection, with its first apps if some are given, and answers with both. The insert
 * and the move share a transaction, so a failure leaves neither.
 */
import { appCollectionContracts } from "#bridge/contracts/app-collection.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { appCollections, db } from "#host/core/database/index.ts";
import { appIdsIn, checkedName, putIntoCollection, withUniqueName } from "./collections.ts";

export function registerCreateCollection(): void {
  registerContractHandler(appCollectionContracts.create, (_event, { name, appIds = [] }) => {
    const values = { name: checkedName(name) };
    return withUniqueName(() =>
      db.transaction(() => {
        const collection = db.insert(appCollections).values(values).returning().get();
        putIntoCollection(collection.id, appIds);
        // The ids are read back, so one that matches no app isn't reported as a member.
        return { ...collection, appIds: appIdsIn(collection.id) };
      }),
    );
  });
}
