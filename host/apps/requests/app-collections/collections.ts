/*
 * Holds the steps that the collection requests are built from. An app's own collectionId records
 * where it belongs, so members are moved by updating apps and found by querying them. Nothing here
 * opens a transaction; callers that combine several steps do so themselves.
 */
import { eq, inArray } from "drizzle-orm";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { appCollections, apps, db } from "#host/core/database/index.ts";
import { withUniqueValue } from "../../unique-value.ts";

/**
 * Gives back the trimmed name, which is the one to store: " Work " becomes "Work", and spaces
 * alone are refused.
 */
export function checkedName(name: string): string {
  const trimmed = name.trim();
  if (!trimmed) throw new VelkrinStudioError("Collection name is required", ErrorKind.Validation);
  return trimmed;
}

/** Runs a change that gives a collection its name. */
export function withUniqueName<T>(change: () => T): T {
  const message = "A collection with that name already exists";
  return withUniqueValue("app_collections.name", message, change);
}

/**
 * Needed because an update or deletion for an unknown id would match no row and seem to succeed.
 */
export function assertCollectionExists(id: number): void {
  if (!db.select().from(appCollections).where(eq(appCollections.id, id)).get())
    throw new VelkrinStudioError("Collection not found", ErrorKind.NotFound);
}

/** An app is in one collection at most, so it leaves the one it was in. */
export function putIntoCollection(collectionId: number | null, appIds: number[]): void {
  db.update(apps).set({ collectionId }).where(inArray(apps.id, appIds)).run();
}

/**
 * Releases the members but keeps the apps. To replace the members, call this before
 * putIntoCollection, which only adds.
 */
export function emptyCollection(id: number): void {
  db.update(apps).set({ collectionId: null }).where(eq(apps.collectionId, id)).run();
}

export function appIdsIn(collectionId: number): number[] {
  const members = db.select({ id: apps.id }).from(apps).where(eq(apps.collectionId, collectionId));
  return members.all().map(({ id }) => id);
}
