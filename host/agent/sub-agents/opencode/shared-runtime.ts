/*
 * Holds the single runtime of the process together with the bridge that supplies its models. Both
 * come from one start, whose promise is the only shared state: callers wait on it, and closing
 * clears it so that a later call starts afresh.
 */
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { getUserDataPath } from "#host/core/folders.ts";
import { openCodeModulePath } from "./eligibility.ts";
import { ModelBridge } from "./model-bridge.ts";
import type { OpenCodeModule, OpenCodeRuntime } from "./module.ts";

export interface StartedRuntime {
  runtime: OpenCodeRuntime;
  models: ModelBridge;
}

let starting: Promise<StartedRuntime> | undefined;

/** The one runtime of the process. After a start that failed, the next call tries again. */
export function getOpenCodeRuntime(): Promise<StartedRuntime> {
  // The promise is stored at once, so calls made during a start share it instead of opening a
  // second runtime.
  starting ??= createOpenCodeRuntime().catch((error: unknown) => {
    starting = undefined;
    throw error;
  });
  return starting;
}

export async function closeOpenCodeRuntime(): Promise<void> {
  const started = starting?.catch(() => undefined);
  // Cleared before the wait, so that nobody is handed a runtime that is closing.
  starting = undefined;
  await (await started)?.runtime.close();
}

async function createOpenCodeRuntime(): Promise<StartedRuntime> {
  const path = openCodeModulePath();
  if (!path) throw new Error("No runtime module is configured");
  const module = (await import(pathToFileURL(path).href)) as OpenCodeModule;
  const models = new ModelBridge();
  const runtime = await module.createRuntime({
    app: { name: "morvint-studio", version: "1" },
    database: { path: join(getUserDataPath(), "opencode-runtime.db") },
    models: { fetch: false },
    config: {
      project: false,
      claude: false,
      content: JSON.stringify({ snapshots: false, update: "disable", share: "disabled" }),
    },
    fs: { filewatcher: false },
    plugins: [models.plugin],
  });
  try {
    models.adoptSlots(await runtime.listModels());
    return { runtime, models };
  } catch (error) {
    // The caller never receives this runtime, so nobody else could close it.
    await runtime.close();
    throw error;
  }
}
