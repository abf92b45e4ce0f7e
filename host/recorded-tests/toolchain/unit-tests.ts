import { readdirSync } from "node:fs";
import { posix } from "node:path";
import { expandBraces } from "#host/base/glob.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { readManifest } from "#host/runner/servers/serve-command.ts";
import { specFolder } from "../specs/paths.ts";

/** Without other words from the project, they run each `.spec.ts` below its folder. */
const runners = { vitest: "Vitest", jest: "Jest", "bun test": "Bun" };
const settingsFile =
  /^(?:vite|vitest|jest)\.(?:config|workspace)\.\w+$|^package\.json$|^bunfig\.toml$/;
/** Whole lines, as those of a new jest.config.js, and the lists of other tools in the same file. */
const ofOthers = /^[ \t]*\/\/.*$|\b(?:coverage|optimizeDeps)["']?:\s*\{[^}]{0,2000}\}/gm;
const folderSettings = new RegExp(String.raw`${specFolder}|\b(?:dir|roots|testRegex)\b`);
const patternLists = /\b(?:include|testMatch)["']?:\s*\[((?:\s*(["'`]).*?\2\s*,?)*)/g;

/** Whether the settings of the unit tests keep them out of the specs. */
function leavesSpecs(settings: string): boolean {
  const text = settings.replaceAll(ofOthers, "");
  if (folderSettings.test(text)) return true;
  const lists = Array.from(text.matchAll(patternLists), ([, list = ""]) => list);
  const patterns = lists.flatMap((list) => list.match(/(?<=(["'`])).+?(?=\1)/g) ?? []);
  const takesSpecs = (pattern: string) =>
    expandBraces(posix.join(pattern.replace("<rootDir>/", "")))
      // Too many were left as they are, and Node would make each of them.
      .filter((glob) => !glob.includes("{"))
      .some((glob) => posix.matchesGlob(`${specFolder}/a.spec.ts`, glob));
  return lists.length > 0 && !patterns.some(takesSpecs);
}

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
  return texts.some((text) => text && leavesSpecs(text))
    ? undefined
    : `The project's unit tests now fail: ${runner[1]} takes the specs in \`${specFolder}/\` for some of them. Exclude that folder in its configuration.`;
}
