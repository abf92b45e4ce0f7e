/*
 * Builds an MCP server whose tools drive the browser extension, and records the steps a session
 * carries out so that they can be saved as a recipe. Single calls and replayed steps take the same
 * path, which sends the step to the extension and then records it with its result. Finishing a
 * task saves the recording if the task succeeded and empties it for the next one. The recording
 * belongs to one server, so sessions don't mix their steps.
 */
import { Server } from "@modelcontextprotocol/server";
import { errorMessage } from "#bridge/shared/errors.ts";
import { isRecord } from "#bridge/shared/json.ts";
import type { RecipeStep } from "../recipes/steps.ts";
import { listRecipesForDomain } from "../recipes/store.ts";
import { asText, type OperationArgs } from "../vocabulary.ts";
import type { Extension } from "./extension-link.ts";
import { TaskRecording } from "./recording.ts";
import { runTessorinRecipe } from "./replay.ts";
import { isTessorinTool, tessorinTools } from "./tools.ts";

/** The tools of one MCP session. */
export function createTessorinMcpServer(extension: Extension): Server {
  const recording = new TaskRecording();

  async function runStep(step: RecipeStep, signal: AbortSignal): Promise<unknown> {
    const result = await extension.callTessorinTool(step.tool, step.args, { signal });
    // Reached only if the call succeeded: a step that throws leaves no trace in the recording.
    recording.add(step, result);
    return result;
  }

  async function runRecipe(args: OperationArgs, signal: AbortSignal): Promise<unknown> {
    // Else a task that is repeated for several people becomes a recipe that leads through all of them.
    if (args.fingerprint && !isRecord(args.save_as)) recording.clear();
    const run = (step: RecipeStep) => runStep(step, signal);
    const replay = await runTessorinRecipe(args, run, () => recording.elements);
    // A replay that failed or left steps over is not saved. When it is saved, the recording holds
    // whatever the session did since the last clearing, followed by the replayed steps.
    if (!replay.completed || !isRecord(args.save_as)) return replay;
    const { instruction, domain } = args.save_as;
    return { ...replay, savedFingerprint: recording.save(asText(instruction), asText(domain)) };
  }

  async function finishTask(args: OperationArgs, signal: AbortSignal): Promise<unknown> {
    // Comes first on purpose: if the extension fails here, the recording stays as it was and
    // `done` can be called again. The `done` call itself doesn't become a step.
    const result = await extension.callTessorinTool("done", args, { signal });
    // Only the boolean `true` saves. A task that ends otherwise has its steps thrown away by the
    // next line.
    if (args.success === true) recording.save(asText(args.text).trim());
    recording.clear();
    return result;
  }

  // Gives back a plain value for `find_recipe` and a promise for the others, and throws directly
  // on an unknown name. The handler's `await` inside its `try` covers all three.
  function callTool(tool: string, args: OperationArgs, signal: AbortSignal): unknown {
    if (!isTessorinTool(tool)) throw new Error(`Unknown Tessorin tool: ${tool}`);
    if (tool === "find_recipe") return findRecipe(asText(args.domain));
    if (tool === "run_recipe") return runRecipe(args, signal);
    return tool === "done" ? finishTask(args, signal) : runStep({ tool, args }, signal);
  }

  const server = new Server(
    { name: "Tessorin", version: "1.0.0" },
    { capabilities: { tools: {} } },
  );
  server.setRequestHandler("tools/list", () => ({ tools: tessorinTools }));
  server.setRequestHandler("tools/call", async ({ params }, { mcpReq }) => {
    try {
      const result = await callTool(params.name, params.arguments ?? {}, mcpReq.signal);
      // `JSON.stringify(undefined)` gives undefined and not a string, so a tool without a result
      // is reported as `null`.
      return { content: [{ type: "text", text: JSON.stringify(result ?? null) }] };
    } catch (error) {
      // Returned as a tool result and not thrown, so the client gets the message as the outcome of
      // its call and not as a protocol error.
      return { isError: true, content: [{ type: "text", text: errorMessage(error) }] };
    }
  });
  return server;
}

/**
 * `found` is false both for a missing domain and for one without recipes; only the first case
 * carries an error.
 */
function findRecipe(domain: string) {
  if (!domain) return { found: false, error: "domain is required" };
  const recipes = listRecipesForDomain(domain);
  return { found: recipes.length > 0, recipes };
}
