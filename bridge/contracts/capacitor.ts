import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { appRefSchema } from "./common.ts";

export const capacitorContracts = {
  isCapacitor: defineContract({
    channel: "is-capacitor",
    input: appRefSchema,
    output: z.boolean(),
  }),
  /** All platforms, unless one is named: who has no Xcode can't sync that of iOS. */
  syncCapacitor: defineContract({
    channel: "sync-capacitor",
    input: appRefSchema.extend({ platform: z.enum(["ios", "android"]).optional() }),
    output: z.void(),
  }),
  openIos: defineContract({ channel: "open-ios", input: appRefSchema, output: z.void() }),
  openAndroid: defineContract({ channel: "open-android", input: appRefSchema, output: z.void() }),
};
