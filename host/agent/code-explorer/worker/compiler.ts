/*
 * Chooses the TypeScript module that builds the index and checks that it has the interface needed
 * here. Where the project's tools may run, the project's own compiler is tried first, and the
 * bundled one takes over if that fails to load or lacks a function. A project in which no
 * TypeScript is found ends in an error and not in the fallback.
 */
import { createRequire } from "node:module";
import type TS from "typescript6";
import { errorMessage } from "#bridge/shared/errors.ts";
import { readTypeScriptPackage } from "#host/apps/find-typescript.ts";
import { findProjectTypeScript } from "../find-config.ts";

export type Compiler = typeof TS;

export interface CompilerResolution {
  module: Compiler;
  /** "bundled-ts6" in place of a local one that does not fit, "own" where none may run. */
  source: "local" | "bundled-ts6" | "own";
  version: string;
}

/**
 * Only presence and type are checked, not behavior. A compiler function newly used by the worker
 * belongs in this list too; otherwise an unfit compiler passes here and fails in the middle of a
 * build, too late for the fallback.
 */
const requiredFunctions = [
  "createCompilerHost",
  "createIncrementalCompilerHost",
  "createIncrementalProgram",
  "createProgram",
  "flattenDiagnosticMessageText",
  "forEachChild",
  "getConfigFileParsingDiagnostics",
  "getParsedCommandLineOfConfigFile",
  "isCallExpression",
  "isClassDeclaration",
  "isEnumDeclaration",
  "isFunctionDeclaration",
  "isIdentifier",
  "isImportDeclaration",
  "isImportSpecifier",
  "isInterfaceDeclaration",
  "isMethodDeclaration",
  "isMethodSignature",
  "isPropertyDeclaration",
  "isPropertySignature",
  "isStringLiteral",
  "isTypeAliasDeclaration",
  "isVariableDeclaration",
] as const;
const requiredObjects = ["SymbolFlags", "SyntaxKind", "sys"] as const;

/**
 * Loads synchronously, by package name or by path, which an import statement cannot do for a path
 * known only at run time.
 */
const load = createRequire(import.meta.url);

/** The app's own compiler, or ours where the app's has another interface, as version 7 has. */
export function resolveCodeExplorerCompiler(
  appPath: string,
  mayRunTools: boolean,
): CompilerResolution {
  // Loading a module runs its code, so without permission the project is not even searched for a
  // compiler.
  if (!mayRunTools) {
    const module = loadCompiler("typescript6", "Bundled TypeScript 6");
    return { module, source: "own", version: module.version };
  }
  const failure = `Failed to load TypeScript from ${appPath}`;
  const packagePath = findProjectTypeScript(appPath);
  if (!packagePath)
    throw new Error(`${failure} because it is not installed: Cannot find module 'typescript'`);

  // Stays "unknown" in the messages below if the package itself cannot be read.
  let version = "unknown";
  let reason: string;
  try {
    const local = readTypeScriptPackage(packagePath);
    version = local.version;
    const module = loadCompiler(local.compilerPath, "Local TypeScript");
    return { module, source: "local", version: module.version };
  } catch (error) {
    // The lines after the first list where Node has looked.
    reason = errorMessage(error).split("\n", 1).join();
  }

  try {
    const module = loadCompiler("typescript6", "Bundled TypeScript 6");
    console.warn(
      `[code-explorer] local TypeScript ${version} is incompatible (${reason}); using bundled TypeScript ${module.version}`,
    );
    return { module, source: "bundled-ts6", version: module.version };
  } catch (error) {
    // The cause carries only the second failure, so the reason for the first has to be part of the
    // text.
    throw new Error(
      `${failure}: local TypeScript ${version} is incompatible with Code Explorer (${reason}), and the bundled TypeScript 6 fallback failed to load: ${errorMessage(error)}`,
      { cause: error },
    );
  }
}

function loadCompiler(specifier: string, label: string): Compiler {
  const module = load(specifier) as Compiler;
  const missing = getMissingCodeExplorerCompilerApis(module);
  if (missing.length > 0)
    throw new Error(`${label} is missing compiler APIs: ${missing.join(", ")}`);
  return module;
}

function getMissingCodeExplorerCompilerApis(module: Partial<Compiler> | null): string[] {
  // Reading a property of null would throw, so a module of the wrong shape is reported as one
  // missing item.
  if (typeof module !== "object" || module === null) return ["module"];
  return [
    ...requiredFunctions.filter((name) => typeof module[name] !== "function"),
    ...requiredObjects.filter((name) => typeof module[name] !== "object"),
  ];
}
