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
      /** Copies files such as .env too, though the project's rules ignore them. */
      withEnvFiles: z.boolean().optional(),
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
      /** Files such as .env that a copy leaves out unless it is told otherwise. */
      envFiles: z.array(z.string()),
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
