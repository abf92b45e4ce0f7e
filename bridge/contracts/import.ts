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
      /** What a copy takes along of what the project's rules ignore, by `ignored` of `checkFolder`. */
      withIgnored: z.array(z.string()).optional(),
    }),
    output: z.object({ appId: z.number(), chatId: z.number() }),
  }),
  /** The request `checkAppName` of the table of apps; one handler serves both. */
  checkAppName: defineContract({
    channel: "check-app-name",
    input: z.object({ appName: z.string(), skipCopy: z.boolean().optional() }),
    output: z.object({ exists: z.boolean() }),
  }),
  /** What the user should know before he imports a folder. */
  checkFolder: defineContract({
    channel: "import:check-folder",
    input: z.object({ path: z.string() }),
    output: z.object({
      /** Files and folders that a copy leaves out unless it is told otherwise. */
      ignored: z.array(z.object({ path: z.string(), bytes: z.number() })),
      /** The folder of a repository that this one is only a part of. */
      repositoryAround: z.string().nullable(),
    }),
  }),
  checkAiRules: defineContract({
    channel: "check-ai-rules",
    input: z.object({ path: z.string() }),
    output: z.object({ exists: z.boolean() }),
  }),
};
