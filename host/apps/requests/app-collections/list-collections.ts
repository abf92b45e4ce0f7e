/*
 * Lists the collections in the order the database gives their names, each with the ids of its
 * apps. The members take one more query per collection.
 */
import { asc } from "drizzle-orm";
import { appCollectionContracts } from "#bridge/contracts/app-collection.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { appCollections, db } from "#host/core/database/index.ts";
import { appIdsIn } from "./collections.ts";

export function registerListCollections(): void {
  registerContractHandler(appCollectionContracts.list, () => {
    const collections = db.select().from(appCollections).orderBy(asc(appCollections.name)).all();
    return collections.map((collection) => ({ ...collection, appIds: appIdsIn(collection.id) }));
  });
}
