import { readdirSync } from "node:fs";
import { readProjectText } from "#host/base/project-folder.ts";
import { readManifest } from "#host/runner/servers/serve-command.ts";
import { specFolder } from "../specs/paths.ts";

/** Without other words from the project, they run each `.spec.ts` below its folder. */
const runners = { vitest: "Vitest", jest: "Jest", "bun test": "Bun" };
const settingsFile =
  /^(?:vite|vitest|jest)\.(?:config|workspace)\.\w+$|^package\.json$|^bunfig\.toml$/;
const namesFolders = new RegExp(
  // Some include the specs of all folders.
  String.raw`${specFolder}|\b(?:dir|include(?!:\s*\[\s*["']\*\*/[^"']*spec)|roots|testMatch|testRegex)\b`,
);

/** Returns a warning if the project's unit tests fail now that it has specs. */
export async function warnOfUnitTests(appPath: string): Promise<string | undefined> {
  const scripts = Object.values((await readManifest(appPath))?.scripts ?? {});
  const runner = Object.entries(runners).find(([name]) =>
    scripts.some((script) => new RegExp(String.raw`(?:^|[\s&;])${name}\b`).test(String(script))),
  );
  if (!runner) return undefined;
  const files = readdirSync(appPath).filter((name) => settingsFile.test(name));
  const texts = await Promise.all(
    files.map((file) => readProjectText(appPath, file).catch(() => null)),
  );
  return texts.some((text) => text && namesFolders.test(text))
    ? undefined
    : `The project's unit tests now fail: ${runner[1]} takes the specs in \`${specFolder}/\` for some of them. Exclude that folder in its configuration.`;
}
