import { registerAssignApps } from "./assign-apps.ts";
import { registerCreateCollection } from "./create-collection.ts";
import { registerDeleteCollection } from "./delete-collection.ts";
import { registerListCollections } from "./list-collections.ts";
import { registerUpdateCollection } from "./update-collection.ts";

/** Handles the requests on the groups that apps are kept in. */
export function registerAppCollectionHandlers(): void {
  registerListCollections();
  registerCreateCollection();
  registerUpdateCollection();
  registerDeleteCollection();
  registerAssignApps();
}
