/*
 * Answers one request: it picks a compiler, gets an index, searches it and puts warnings ahead of
 * the report's other notes. An error thrown on the way becomes a failed result, so the caller can
 * send a reply in both cases.
 */
import { basename, dirname, relative } from "node:path";
import { countOf } from "#bridge/shared/count-of.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { CodeExplorerInput, CodeExplorerResult } from "../protocol.ts";
import { type CompilerResolution, resolveCodeExplorerCompiler } from "./compiler.ts";
import { type BuiltCodeIndex, getOrBuildCodeIndex } from "./index-cache.ts";
import { searchCodeIndex } from "./search.ts";

const shownDiagnostics = 3;

/**
 * Kept as long as the process runs, so a compiler installed after a successful choice is not
 * noticed. A failed choice is not stored and is tried again with the next request.
 */
const compilersByApp = new Map<string, CompilerResolution>();

export function processCodeExplorer(input: CodeExplorerInput): CodeExplorerResult {
  // The permission is part of the key, so that a project's compiler loaded with it is not reused
  // for a request without it.
  const key = `${input.appPath} ${input.mayRunTools}`;
  // Declared outside the try block because the error text depends on it. It is still undefined if
  // choosing the compiler was what failed.
  let compiler = compilersByApp.get(key);
  try {
    compiler ??= resolveCodeExplorerCompiler(input.appPath, input.mayRunTools);
    compilersByApp.set(key, compiler);
    const built = getOrBuildCodeIndex(compiler.module, input);
    const report = searchCodeIndex(built, input);
    // A configuration at packages/web/tsconfig.json is shown as packages/web. One in the app
    // folder itself gives an empty path, which is filtered out.
    const parts = built.partOf?.map((path) => relative(input.appPath, dirname(path)));
    // Else the best of these would pass for the best of the whole project.
    if (parts)
      report.notes.unshift(
        `Warning: This project has many parts. Only these were searched, so use grep for the others: ${parts.filter(Boolean).join(", ")}`,
      );
    // Added last and at the front, so it stands above the warning about parts.
    if (compiler.source === "bundled-ts6")
      report.notes.unshift(...fallbackCompilerNotes(compiler.version, built, input.appPath));
    return { success: true, data: report };
  } catch (error) {
    const fallback =
      compiler?.source === "bundled-ts6"
        ? ` (Code Explorer used bundled TypeScript ${compiler.version} because the local compiler API was incompatible)`
        : "";
    return { success: false, error: errorMessage(error) + fallback };
  }
}

function fallbackCompilerNotes(
  version: string,
  { configDiagnostics }: BuiltCodeIndex,
  appPath: string,
): string[] {
  const warning = `Warning: Code Explorer used bundled TypeScript ${version} because the app-local compiler API was incompatible. Results are best-effort.`;
  const count = configDiagnostics.length;
  if (count === 0) return [warning];
  // With five diagnostics, three are shown, followed by "and 2 more".
  const shown = configDiagnostics
    .slice(0, shownDiagnostics)
    .map(({ tsconfigPath, code, message }) => {
      const path = relative(appPath, tsconfigPath) || basename(tsconfigPath);
      return `${path} TS${code}: ${message.replaceAll("\n", " ").slice(0, 240)}`;
    });
  if (count > shownDiagnostics) shown.push(`and ${count - shownDiagnostics} more`);
  return [
    warning,
    `Warning: Bundled TypeScript ${version} continued after ${countOf(count, "project configuration diagnostic")}: ${shown.join("; ")}. Some configuration was ignored, so results may be incomplete.`,
  ];
}
