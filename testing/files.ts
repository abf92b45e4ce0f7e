import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";

/** Not beside the test host: whoever only writes files would load the whole application with it. */
export function writeFiles(folder: string, files: Record<string, string>): void {
  mkdirSync(folder, { recursive: true });
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
}
