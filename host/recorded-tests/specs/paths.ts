import { posix } from "node:path";

export const specFolder = "e2e-tests";
export const legacySpecFolder = "tests";

export const isSpecName = (file: string) => /\.spec\.[jt]sx?$/.test(file);

/**
 * The normalised path of a spec in `folder`; undefined for any other. The path becomes an argument
 * of Playwright, which reads a leading "-" as an option and a colon as the start of a line number.
 */
export function normalizeSpecPath(path: string, folder = specFolder): string | undefined {
  const file = posix.normalize(path.replaceAll("\\", "/"));
  const isSafe = !/\.\.|\/-|:|\p{Cc}/u.test(file);
  return isSafe && file.startsWith(`${folder}/`) && isSpecName(file) ? file : undefined;
}

export const invalidTestFile = (path: string) => `Invalid test file: ${path}`;

export const byLocale = (a: string, b: string) => a.localeCompare(b);

/** Sorted, and relative to the app's folder. */
export async function findFiles(appPath: string, pattern: string): Promise<string[]> {
  const { glob } = await import("tinyglobby");
  return (await glob(pattern, { cwd: appPath, expandDirectories: false })).toSorted(byLocale);
}
