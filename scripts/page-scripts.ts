import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pageScriptsFolder } from "#host/core/worker-files.ts";
import { playwrightRules } from "./playwright-rules.ts";

const sources = join(import.meta.dirname, "..", "worker", "page-scripts");

/** The source of each script, by the file name under which the preview proxy reads it. */
const entries = {
  "velkrin-studio-shim.js": "shim/index.ts",
  "velkrin-studio-component-selector-client.js": "selector/index.ts",
  "velkrin-studio-recorder-client.js": "recorder/index.ts",
  "velkrin-studio-auth-bootstrap.js": "sign-in/index.ts",
  "velkrin-studio-screenshot-client.js": "screenshot/index.ts",
  "velkrin-studio-visual-editor-client.js": "visual-editor/index.ts",
  "velkrin_studio_logs.js": "logs/index.ts",
  "velkrin-studio-sw.js": "network/service-worker.ts",
  "velkrin-studio-sw-register.js": "network/register.ts",
};

/** Bundles each script that runs in a previewed app into one self-contained classic script. */
export async function buildPageScripts(folder = pageScriptsFolder): Promise<void> {
  const { rolldown } = await import("rolldown");
  await mkdir(folder, { recursive: true });
  await Promise.all(
    Object.entries(entries).map(async ([name, entry]) => {
      const bundle = await rolldown({
        input: join(sources, entry),
        platform: "browser",
        plugins: [playwrightRules],
        // On a busy machine, it would warn of the time that a plugin waits for its file.
        checks: { bundlerTimings: false },
      });
      const { output } = await bundle.generate({ format: "iife", minify: true });
      await bundle.close();
      await writeFile(join(folder, name), forInlining(name, output[0].code));
    }),
  );
}

/** The text stands in a script element of a page that may have any encoding. */
function forInlining(name: string, code: string): string {
  if (/<\/script/i.test(code)) throw new Error(`${name} would break its script element.`);
  return code
    .replaceAll("<!--", String.raw`\x3c!--`)
    .replaceAll(
      /[\u0080-\uffff]/g,
      (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`,
    );
}
