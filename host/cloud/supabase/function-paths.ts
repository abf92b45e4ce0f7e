import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";

const functionsFolder = "supabase/functions/";

export function isSupabaseSharedModulePath(path: string): boolean {
  return `${path}/`.startsWith(`${functionsFolder}_shared/`);
}

/** Whether a path of an app is an edge function's folder, or inside it. */
export function isSupabaseFunctionPath(path: string): boolean {
  // A file beside the functions, such as `deno.json` or `.env`: no function has a dot in its name.
  const isBeside = /^[^/]*\.[^/]*$/.test(path.slice(functionsFolder.length));
  return path.startsWith(functionsFolder) && !isSupabaseSharedModulePath(path) && !isBeside;
}

export function getSupabaseFunctionName(path: string): string {
  const invalid = (reason: string) =>
    new VelkrinStudioError(
      `Invalid Supabase function path: ${path}. ${reason}`,
      ErrorKind.Validation,
    );
  const [, name] = /^supabase\/functions\/([^/]+)/.exec(path.replaceAll("\\", "/")) ?? [];
  if (!name) throw invalid("Expected format: supabase/functions/{functionName}/...");
  if (name.startsWith("_")) {
    throw invalid('Function names starting with "_" are reserved for special directories.');
  }
  return name;
}
