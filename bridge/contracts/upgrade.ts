import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";
import { appRefSchema } from "./common.ts";

/** A change that an app's project can still profit from. */
const appUpgradeSchema = z.object({
  id: z.string(),
  title: z.string(),
  description: z.string(),
  /** How to do it by hand. */
  manualUpgradeUrl: z.string(),
  isNeeded: z.boolean(),
});
export type AppUpgrade = z.infer<typeof appUpgradeSchema>;

export const upgradeContracts = {
  getAppUpgrades: defineContract({
    channel: "get-app-upgrades",
    input: appRefSchema,
    output: z.array(appUpgradeSchema),
  }),
  executeAppUpgrade: defineContract({
    channel: "execute-app-upgrade",
    input: z.object({ appId: z.number(), upgradeId: z.string() }),
    output: z.void(),
  }),
};
