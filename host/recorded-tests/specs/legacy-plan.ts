// Specs used to be kept in "tests". One moves to the spec folder together with every file that it
// is connected to by imports, or not at all.
import { join, posix } from "node:path";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { findEntry } from "#host/base/safe-paths.ts";
import { byLocale, findFiles, isSpecName, legacySpecFolder, specFolder } from "./paths.ts";

const log = createLogger("legacy_test_migration");

const extensions = ["ts", "tsx", "js", "jsx"];

export interface LegacyTestMigrationPlan {
  movableSpecs: string[];
  supportFiles: string[];
  blockedSpecs: { file: string; reason: string }[];
  /** The support files of the blocked specs. */
  skippedSupportFiles: string[];
}

/**
 * Swaps the leading folder by its length, so the path must begin with it: `tests/a/b.spec.ts`
 * becomes `e2e-tests/a/b.spec.ts`.
 */
export const toE2eTestsPath = (file: string) => specFolder + file.slice(legacySpecFolder.length);

/** What each source file of the legacy folder imports, in the order of the files' names. */
export type LegacyImports = ReadonlyMap<string, readonly string[]>;

export async function readLegacyImports(appPath: string): Promise<LegacyImports> {
  const imports = new Map<string, string[]>();
  // JSON files are read too, so that data imported by a spec or helper is known and can move
  // along.
  const pattern = `${legacySpecFolder}/**/*.{${extensions.join()},json}`;
  for (const file of await findFiles(appPath, pattern)) {
    const text = await readProjectText(appPath, file).catch((error: unknown) =>
      log.warn(`Failed to read ${file} while detecting legacy tests: ${errorMessage(error)}`),
    );
    const matches = (text ?? "").matchAll(
      /\b(?:from|import|require)\s*(?:\(\s*)?["']([^"'\n]+)["']/g,
    );
    // A file that could not be read is still entered, with no imports. The keys thus list every
    // file found, which the grouping relies on.
    imports.set(
      file,
      Array.from(matches, ([, specifier = ""]) => specifier),
    );
  }
  return imports;
}

/**
 * The direct import of Playwright tells its specs from unit tests with the same kind of name.
 */
export function findLegacyPlaywrightSpecs(imports: LegacyImports): string[] {
  return [...imports.keys()].filter(
    (file) => isSpecName(file) && imports.get(file)?.includes("@playwright/test"),
  );
}

export async function planLegacyTestMigration(
  appPath: string,
  imports: LegacyImports,
  selected: readonly string[],
): Promise<LegacyTestMigrationPlan> {
  const plan: LegacyTestMigrationPlan = {
    movableSpecs: [],
    supportFiles: [],
    blockedSpecs: [],
    skippedSupportFiles: [],
  };
  for (const group of groupByImports(imports)) {
    const specs = group.filter((file) => selected.includes(file));
    if (specs.length === 0) continue;
    // One obstacle blocks the selected specs of the whole group, since moving part of it would
    // break the relative imports between its files.
    const reason = await findObstacle(appPath, group, specs);
    if (reason) plan.blockedSpecs.push(...specs.map((file) => ({ file, reason })));
    else plan.movableSpecs.push(...specs);
    const support = group.filter((file) => !isSpecName(file));
    plan[reason ? "skippedSupportFiles" : "supportFiles"].push(...support);
  }
  return plan;
}

async function findObstacle(appPath: string, group: string[], selected: string[]) {
  for (const file of group) {
    const target = toE2eTestsPath(file);
    if (await findEntry(join(appPath, target)))
      return `${isSpecName(file) ? target : `A fixture it needs (${target})`} already exists`;
  }
  // Only the name is looked at here, so a unit test that shares a helper with the group also holds
  // it back.
  return group.some((file) => isSpecName(file) && !selected.includes(file))
    ? "Shares fixtures with tests you didn't select — move those together, or migrate manually."
    : undefined;
}

/** The files that are connected by imports in either direction. */
function groupByImports(imports: LegacyImports): string[][] {
  // Each file starts in a group of its own, and every import found joins two groups.
  const groupOf = new Map(Array.from(imports.keys(), (file) => [file, new Set([file])]));
  for (const [file, specifiers] of imports) {
    for (const specifier of specifiers) {
      // Packages and files outside the legacy folder are not in the map, so they connect nothing.
      const imported = importTargets(file, specifier).find((target) => imports.has(target));
      if (!imported) continue;
      const merged = new Set([...groupOf.get(file)!, ...groupOf.get(imported)!]);
      // Every member has to point to the same new set. If a and b both import x, the groups go
      // from {a, x} to {b, a, x}, and a must see the larger one. Sharing the object also lets the
      // `Set` below drop the repeats.
      for (const member of merged) groupOf.set(member, merged);
    }
  }
  return Array.from(new Set(groupOf.values()), (group) => [...group].toSorted(byLocale));
}

/**
 * Lists the paths that an import may mean, for the caller to take the first that exists. From
 * `tests/alone.spec.ts`, `./utils` gives `tests/utils`, then `tests/utils.ts` and so on, and at
 * last `tests/utils/index.ts`; `./shared.js` also gives `tests/shared.ts`.
 */
function importTargets(file: string, specifier: string): string[] {
  if (!/^\.\.?\//.test(specifier)) return [];
  const path = posix.join(posix.dirname(file), specifier).replace(/\/$/, "");
  const withExtensions = (base: string) => extensions.map((extension) => `${base}.${extension}`);
  // TypeScript's own way is to import a module by the name that it will have once it is compiled.
  const source = path.replace(/\.js(x?)$/, ".ts$1");
  return [path, source, ...withExtensions(path), ...withExtensions(`${path}/index`)];
}
