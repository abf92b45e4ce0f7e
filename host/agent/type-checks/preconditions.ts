import { existsSync } from "node:fs";
import { join } from "node:path";
import { z } from "zod";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { parseJson } from "#bridge/shared/json.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import type { TypeCheckFailureKind } from "#host/apps/requests/check-problems.ts";
import {
  findTsconfig,
  findTypeScriptPackage,
  ownTypeScriptPackage,
  readTypeScriptPackage,
  tsconfigNames,
} from "#host/apps/find-typescript.ts";

/** The project lacks what a type check needs. */
class TypeCheckPreconditionError extends VelkrinStudioError {
  readonly typeCheckKind: TypeCheckFailureKind;

  constructor(message: string, typeCheckKind: TypeCheckFailureKind) {
    super(message, ErrorKind.Precondition);
    this.name = "TypeCheckPreconditionError";
    this.typeCheckKind = typeCheckKind;
  }
}

const notFound = (message: string) =>
  new TypeCheckPreconditionError(message, "typescript-not-found");

/**
 * The script of the command-line compiler: the app's own if that may run, else ours. For Vue that is
 * `vue-tsc`, which takes the same arguments: TypeScript alone finds no module in a `.vue` file.
 */
export function resolveTypeScriptCli(appPath: string, mayRunTools: boolean): string {
  const packagePath = mayRunTools ? findTypeScriptPackage(appPath) : ownTypeScriptPackage();
  if (!packagePath)
    throw notFound(`Failed to load TypeScript from ${appPath}: package is not installed`);
  let cliPath: string | undefined;
  try {
    const ofVue = mayRunTools && findTypeScriptPackage(appPath, "vue-tsc");
    ({ cliPath } = readTypeScriptPackage(ofVue || packagePath));
  } catch {
    throw notFound(`Failed to read TypeScript package metadata at ${packagePath}`);
  }
  if (!cliPath) throw notFound(`No local TypeScript CLI declared in ${packagePath}`);
  if (!existsSync(cliPath)) throw notFound(`No local TypeScript CLI found at ${cliPath}`);
  return cliPath;
}

/** Vite apps have a second configuration for what runs in Node, such as their server. */
export function findTypeCheckConfigs(appPath: string): string[] {
  const path = findTsconfig(appPath);
  const ofServer = join(appPath, "tsconfig.node.json");
  const hasServer = existsSync(join(appPath, "server")) && existsSync(ofServer);
  if (path) return hasServer ? [path, ofServer] : [path];
  throw new TypeCheckPreconditionError(
    `No TypeScript configuration file found in ${appPath}. Expected one of: ${tsconfigNames.join(", ")}`,
    "tsconfig-not-found",
  );
}

export function typeCheckFailureKind(error: unknown): TypeCheckFailureKind | undefined {
  return error instanceof TypeCheckPreconditionError ? error.typeCheckKind : undefined;
}

/** Why no check could run, and what to do about it. */
export async function typeCheckUnavailableMessage({
  kind,
  appPath,
}: {
  kind: TypeCheckFailureKind;
  appPath: string;
}): Promise<string> {
  if (kind === "tsconfig-not-found")
    return "Type checking could not run: TypeScript is installed but no tsconfig was found (expected `tsconfig.app.json` or `tsconfig.json`). You can create a suitable tsconfig for this project and retry.";
  return (await packageListsTypeScript(appPath))
    ? "Type checking could not run: TypeScript is listed in package.json but is not installed (node_modules is missing or incomplete). Install dependencies, then retry."
    : "Type checking is unavailable: this project does not use TypeScript (no `typescript` entry in package.json). Add TypeScript to enable type checking.";
}

const withTypeScript = z.object({ typescript: z.string() });
const listingSchema = z.union([
  z.object({ dependencies: withTypeScript }),
  z.object({ devDependencies: withTypeScript }),
]);

async function packageListsTypeScript(appPath: string): Promise<boolean> {
  const text = await readProjectText(appPath, "package.json").catch(() => null);
  return listingSchema.safeParse(parseJson(text ?? "")).success;
}
