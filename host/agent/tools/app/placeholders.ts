/*
 * Offers two tools that take no input and do no work: one factory builds both, and their run hands
 * back the shared notAvailable value whatever the call.
 */
import { z } from "zod";
import { defineTool, notAvailable } from "../../tool-set/tool.ts";

const disabledToolStub = (name: string, description: string) =>
  defineTool({
    name,
    description,
    input: z.object({}),
    skipsGuard: true,
    failure: () => `Error calling ${name}`,
    run: () => notAvailable,
  });

export const addIntegrationTool = disabledToolStub(
  "add_integration",
  "Add a third-party integration (e.g. Supabase, GitHub) to the project.",
);

export const enableNitroTool = disabledToolStub(
  "enable_nitro",
  "Enable the Nitro build/performance optimization for the project.",
);
