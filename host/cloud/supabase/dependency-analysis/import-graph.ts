// Finds the edge functions that import a changed shared module. Any doubt means all of them.
import { existsSync, readFileSync, statSync } from "node:fs";
import { dirname, extname, join, resolve } from "node:path";
import { parseSync, type ParserOptions, Visitor } from "oxc-parser";
import { findTypeScriptPackage } from "#host/apps/find-typescript.ts";
import { isWithin } from "#host/base/safe-paths.ts";
import { functionsFolderOf, hasEntryPoint, listFunctionFolders } from "../function-files.ts";

export interface DependencyAnalysisRequest {
  appPath: string;
  changedSharedModulePaths: string[];
}

export type SupabaseDeployScope =
  | { kind: "partial"; functionNames: string[] }
  | { kind: "all"; reason: string };

/**
 * The order counts: resolveRelativeImport tries the extensions in this sequence and takes the
 * first file that exists.
 */
const sourceExtensions = [".ts", ".tsx", ".js", ".jsx", ".mjs", ".cjs", ".mts", ".cts"];
/**
 * Imports that start like this lead out of the app's own files, so they cannot reach a changed
 * module and are not followed.
 */
const externalPrefixes = ["npm:", "jsr:", "node:", "http://", "https://", "@supabase/"];
const languages: Record<string, ParserOptions["lang"]> = {
  ".tsx": "tsx",
  ".jsx": "jsx",
  ".js": "js",
  ".mjs": "js",
  ".cjs": "js",
};

/** Ends the analysis; its message is the reason. */
class Doubt extends Error {}

/**
 * Returns never, so it can stand where a value is expected, as after ?? or in a catch callback.
 */
function doubt(reason: string): never {
  throw new Doubt(reason);
}

/**
 * Only a Doubt becomes a scope of all functions. Any other error is passed on to the caller.
 */
export async function analyzeSharedModuleImpact(
  request: DependencyAnalysisRequest,
): Promise<SupabaseDeployScope> {
  try {
    return { kind: "partial", functionNames: await findAffectedFunctions(request) };
  } catch (error) {
    if (error instanceof Doubt) return { kind: "all", reason: error.message };
    throw error;
  }
}

async function findAffectedFunctions({
  appPath,
  changedSharedModulePaths,
}: DependencyAnalysisRequest): Promise<string[]> {
  if (!findTypeScriptPackage(appPath)) doubt("typescript_not_installed");
  const root = functionsFolderOf(appPath);
  // Without a functions folder there is nothing to deploy, so the changed paths are not even
  // checked.
  if (!existsSync(root)) return [];
  const changed = new Set(changedSharedModulePaths.map((path) => locateChange(appPath, path)));
  const folders = await listFunctionFolders(appPath).catch(() =>
    doubt("unable_to_enumerate_functions"),
  );

  // Shared by all entry points, so a module that several functions import is read and parsed once.
  const importsByFile = new Map<string, string[]>();
  const reachesChange = (entryPoint: string) => {
    // A set also visits what is added while it is iterated.
    const reached = new Set([entryPoint]);
    // If index.ts imports a.ts and that imports the changed b.ts, the set grows from index.ts to
    // a.ts to b.ts, and the answer is true. Files that import each other do not loop, because a
    // set holds each path once. The walk stops at the first match, so a doubt in files not yet
    // visited does not arise.
    for (const file of reached) {
      if (changed.has(file)) return true;
      const imports = importsByFile.get(file) ?? readModuleImports(file, root);
      importsByFile.set(file, imports);
      for (const imported of imports) reached.add(imported);
    }
    return false;
  };
  return folders.filter(
    (name) => hasEntryPoint(appPath, name) && reachesChange(join(root, name, "index.ts")),
  );
}

/**
 * Gives the absolute path in the form that resolved imports have, so that the two can be compared
 * as strings. A deleted file passes, as it has no status; a function that still imports it then
 * ends in an unresolved import, and so in a doubt.
 */
function locateChange(appPath: string, path: string): string {
  const file = resolve(appPath, path.replaceAll("\\", "/"));
  if (!sourceExtensions.includes(extname(file))) doubt(`unsupported_changed_shared_path:${path}`);
  if (!isWithin(functionsFolderOf(appPath), file))
    doubt(`changed_shared_path_outside_functions:${path}`);
  if (statusOf(file)?.isDirectory()) doubt(`changed_shared_directory:${path}`);
  return file;
}

function statusOf(path: string) {
  return existsSync(path) ? statSync(path) : undefined;
}

/**
 * Every specifier is either followed, known to be external, or a doubt. A bare name such as
 * "lodash" is a doubt, since an import map could point it at a local file.
 */
function readModuleImports(file: string, root: string): string[] {
  return readSpecifiers(file).flatMap((specifier) => {
    if (/^\.\.?\//.test(specifier)) return resolveRelativeImport(file, specifier, root);
    if (externalPrefixes.some((prefix) => specifier.startsWith(prefix))) return [];
    return doubt(`unknown_bare_specifier:${specifier}`);
  });
}

function readSpecifiers(file: string): string[] {
  let source: string;
  try {
    source = readFileSync(file, "utf8");
  } catch {
    doubt(`unable_to_read_source:${file}`);
  }
  const lang = languages[extname(file)] ?? "ts";
  const { program, errors } = parseSync(file, source, { lang, sourceType: "module" });
  // A tree from a broken source may lack imports, so it is not used at all.
  if (errors.length > 0) doubt(`parse_failure:${file}`);

  const specifiers: string[] = [];
  // An export without "from" has a null source and names no module.
  const collect = (node: { source: { value: string } | null }) => {
    if (node.source) specifiers.push(node.source.value);
  };
  new Visitor({
    ImportDeclaration: collect,
    ExportAllDeclaration: collect,
    ExportNamedDeclaration: collect,
    // A computed path cannot be known without running the code, so only a plain string is
    // accepted.
    ImportExpression({ source: argument }) {
      if (argument.type !== "Literal" || typeof argument.value !== "string")
        doubt(`non_literal_dynamic_import:${file}`);
      specifiers.push(argument.value);
    },
    CallExpression({ callee }) {
      if (callee.type === "Identifier" && callee.name === "require")
        doubt(`commonjs_require:${file}`);
    },
    TSExternalModuleReference: () => doubt(`import_equals_require:${file}`),
  }).visit(program);
  return specifiers;
}

/**
 * For "./util" it tries util itself, then util.ts, util.tsx and so on, then util/index.ts and its
 * like. A specifier with an extension is taken literally: "./util.js" does not find util.ts and
 * ends in a doubt. Directories do not count as a match, which lets "./util" go on to the index
 * file inside.
 */
function resolveRelativeImport(file: string, specifier: string, root: string): string {
  const path = resolve(dirname(file), specifier);
  if (!isWithin(root, path)) doubt(`relative_import_outside_supabase_functions:${specifier}`);
  const withExtensions = (stem: string) => sourceExtensions.map((extension) => stem + extension);
  const candidates = extname(path)
    ? [path]
    : [path, ...withExtensions(path), ...withExtensions(join(path, "index"))];
  return (
    candidates.find((candidate) => statusOf(candidate)?.isFile()) ??
    doubt(`unresolved_relative_import:${specifier}`)
  );
}
