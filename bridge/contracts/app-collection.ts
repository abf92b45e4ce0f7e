import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { refreshes } from "./scopes.ts";

const name = z.string().min(1);
const appIds = z.array(z.number());

/** A named group of apps. */
const appCollectionSchema = z.object({
  id: z.number(),
  name: z.string(),
  appIds,
  createdAt: z.date(),
  updatedAt: z.date(),
});
export type AppCollection = z.infer<typeof appCollectionSchema>;

/** Apps name the collection that they are in. */
const change = refreshes("app-collections", "apps");

export const appCollectionContracts = {
  list: defineContract({
    channel: "appCollections:list",
    input: z.void(),
    output: z.array(appCollectionSchema),
  }),
  create: defineContract({
    channel: "appCollections:create",
    input: z.object({ name, appIds: appIds.optional() }),
    output: appCollectionSchema,
    ...change,
  }),
  update: defineContract({
    channel: "appCollections:update",
    /** With `appIds` the collection holds exactly these. */
    input: z.object({ id: z.number(), name, appIds: appIds.optional() }),
    output: z.void(),
    ...change,
  }),
  delete: defineContract({
    channel: "appCollections:delete",
    input: z.number(),
    output: z.void(),
    ...change,
  }),
  assignApps: defineContract({
    channel: "appCollections:assignApps",
    /** Null takes the apps out of any collection. */
    input: z.object({ collectionId: z.number().nullable(), appIds }),
    output: z.void(),
    ...change,
  }),
};
