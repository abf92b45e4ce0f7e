import { z } from "zod";
import { defineSend } from "#bridge/shared/contract.ts";

const creationRef = z.object({ operationId: z.string().min(1) });

/** Keeps or drops the app that the first prompt has created. */
export const firstPromptSendContracts = {
  commitCreation: defineSend({ channel: "first-prompt:commit-creation", input: creationRef }),
  cancelCreation: defineSend({ channel: "first-prompt:cancel-creation", input: creationRef }),
};
