import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { appRefSchema } from "./common.ts";

export const capacitorContracts = {
  isCapacitor: defineContract({
    channel: "is-capacitor",
    input: appRefSchema,
    output: z.boolean(),
  }),
  syncCapacitor: defineContract({
    channel: "sync-capacitor",
    input: appRefSchema,
    output: z.void(),
  }),
  openIos: defineContract({ channel: "open-ios", input: appRefSchema, output: z.void() }),
  openAndroid: defineContract({ channel: "open-android", input: appRefSchema, output: z.void() }),
};
