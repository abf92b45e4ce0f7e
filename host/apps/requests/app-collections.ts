/*
 * Registers the requests that list, create, change and delete collections and assign apps to them.
 * Membership is kept in the apps' own collectionId, so moving an app means updating its row, and
 * the members of a collection are found by a query. The changes run in transactions, so an error
 * undoes what came before it.
 */
import { eq, inArray } from "drizzle-orm";
import { appCollectionContracts } from "#bridge/contracts/app-collection.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { notFoundError, validationError } from "#bridge/shared/errors.ts";
import { appCollections, apps, db } from "#host/core/database/index.ts";
import { withUniqueValue } from "../unique-value.ts";

/** Handles the requests on the groups that apps are kept in. */
export function registerAppCollectionHandlers(): void {
  registerContractHandler(appCollectionContracts.list, () => {
    const collections = db
      .select()
      .from(appCollections)
      .all()
      // The database would put "Zoo" before "apple", "Äpfel" last, and "Client 10" before "Client 2".
      .toSorted((a, b) => a.name.localeCompare(b.name, undefined, { numeric: true }));
    // Runs one more query for each collection to find its members.
    return collections.map((collection) => ({ ...collection, appIds: appIdsIn(collection.id) }));
  });

  registerContractHandler(appCollectionContracts.create, (_event, { name, appIds = [] }) => {
    const values = { name: checkedName(name) };
    return withUniqueName(() => {
      // The collection goes in first because its id is needed for the apps. If either step fails,
      // neither stays.
      const collection = db.insert(appCollections).values(values).returning().get();
      putIntoCollection(collection.id, appIds);
      // Read back from the database, so an id that matches no app isn't reported as a member.
      return { ...collection, appIds: appIdsIn(collection.id) };
    });
  });

  registerContractHandler(appCollectionContracts.update, (_event, { id, name, appIds }) => {
    const changes = { name: checkedName(name), updatedAt: new Date() };
    withUniqueName(() => {
      // An UPDATE for an unknown id would match no row and seem to succeed.
      assertCollectionExists(id);
      db.update(appCollections).set(changes).where(eq(appCollections.id, id)).run();
      // Without a list the members stay as they are. An empty list does go on, and so releases
      // them all.
      if (!appIds) return;
      // Putting apps in only adds them, so the former members must be released first.
      emptyCollection(id);
      putIntoCollection(id, appIds);
    });
  });

  // The apps of the collection stay.
  registerContractHandler(appCollectionContracts.delete, (_event, id) =>
    db.transaction(() => {
      assertCollectionExists(id);
      // Comes before the deletion, so that no app is left pointing to a collection that is gone.
      emptyCollection(id);
      db.delete(appCollections).where(eq(appCollections.id, id)).run();
    }),
  );

  registerContractHandler(appCollectionContracts.assignApps, (_event, { collectionId, appIds }) => {
    // With nothing to assign, even an unknown collection raises no error.
    if (appIds.length === 0) return;
    db.transaction(() => {
      // Null means no collection at all, so there is nothing to look for.
      if (collectionId !== null) assertCollectionExists(collectionId);
      putIntoCollection(collectionId, appIds);
    });
  });
}

/**
 * Trims before checking, so a name of spaces alone is refused and " Work " is stored as "Work".
 */
function checkedName(name: string): string {
  const trimmed = name.trim();
  if (!trimmed) throw validationError("Collection name is required");
  return trimmed;
}

/** Runs a change that gives a collection its name. */
const withUniqueName = <T>(change: () => T): T =>
  withUniqueValue("app_collections.name", "A collection with that name already exists", () =>
    db.transaction(change),
  );

/**
 * Call it within the transaction of the change, so that its error undoes the rest.
 */
function assertCollectionExists(id: number): void {
  if (!db.select().from(appCollections).where(eq(appCollections.id, id)).get())
    throw notFoundError("Collection not found");
}

/** An app is in one collection at most, so it leaves the one it was in. */
function putIntoCollection(collectionId: number | null, appIds: number[]): void {
  // A null id releases the apps instead. Ids that match no app are passed over.
  db.update(apps).set({ collectionId }).where(inArray(apps.id, appIds)).run();
}

/**
 * Releases the members without deleting them.
 */
function emptyCollection(id: number): void {
  db.update(apps).set({ collectionId: null }).where(eq(apps.collectionId, id)).run();
}

function appIdsIn(collectionId: number): number[] {
  const members = db.select({ id: apps.id }).from(apps).where(eq(apps.collectionId, collectionId));
  return members.all().map(({ id }) => id);
}
