import { z } from "zod";
import { defineTool } from "../../tool-set/tool.ts";
import {
  typeCheckFailureKind,
  typeCheckUnavailableMessage,
} from "../../type-checks/preconditions.ts";
import { runTypeCheck } from "../../type-checks/run-type-check.ts";

export const runTypeChecksTool = defineTool({
  name: "run_type_checks",
  description: "Run TypeScript type checking on the project and report errors.",
  input: z.object({}),
  failure: () => "Error running type checks",
  run: (_input, { inFolder, abortSignal }) =>
    inFolder(async (appPath) => {
      try {
        return await runTypeCheck({ appPath, signal: abortSignal });
      } catch (error) {
        const kind = typeCheckFailureKind(error);
        if (!kind) throw error;
        throw new Error(await typeCheckUnavailableMessage({ kind, appPath }), { cause: error });
      }
    }),
});
