import { join } from "node:path";
import { applicationFolder } from "./project-files.ts";

/** The programs that run beside the host, as a thread or a process. The build bundles each. */
export const workerEntries = {
  "preview-proxy": "worker/preview-proxy/index.ts",
  "static-server": "host/runner/servers/static-server.ts",
  "office-parser": "host/office/documents/parsing/worker.ts",
  sandbox: "host/agent/sandbox/worker.ts",
  "code-explorer": "host/agent/code-explorer/worker/main.ts",
  "supabase-dependency-analysis": "host/cloud/supabase/dependency-analysis/worker.ts",
} as const;

export const builtWorkersFolder = join(applicationFolder, "dist", "worker");

/** The scripts that the preview proxy injects; a browser needs them built, also in development. */
export const pageScriptsFolder = join(applicationFolder, "dist", "page-scripts");

/** The file for `new Worker` or for a new Node process: built if the host is, else the source. */
export function workerFile(name: keyof typeof workerEntries): string {
  return import.meta.filename.endsWith(".ts")
    ? join(applicationFolder, workerEntries[name])
    : join(builtWorkersFolder, `${name}.js`);
}
