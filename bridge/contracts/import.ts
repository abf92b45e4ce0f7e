import { z } from "zod";
import { defineContract } from "#bridge/shared/contract.ts";

export const importContracts = {
  importApp: defineContract({
    channel: "import-app",
    input: z.object({
      path: z.string(),
      appName: z.string(),
      installCommand: z.string().optional(),
      startCommand: z.string().optional(),
      /** Takes the folder where it is, in place of a copy in the apps folder. */
      skipCopy: z.boolean().optional(),
    }),
    output: z.object({ appId: z.number(), chatId: z.number() }),
  }),
  /** The request `checkAppName` of the table of apps; one handler serves both. */
  checkAppName: defineContract({
    channel: "check-app-name",
    input: z.object({ appName: z.string(), skipCopy: z.boolean().optional() }),
    output: z.object({ exists: z.boolean() }),
  }),
  checkAiRules: defineContract({
    channel: "check-ai-rules",
    input: z.object({ path: z.string() }),
    output: z.object({ exists: z.boolean() }),
  }),
};
