import { existsSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { readConfig } from "./preconditions.ts";

const hasReferences = /"references"\s*:\s*\[\s*\{/;
/** Unlike these, the files that a configuration takes by default would be those beside the stand-in. */
const namesFiles = /"(?:files|include)"\s*:\s*\[\s*"/;

/**
 * The configuration to check a project with. Of another one to which it refers, the compiler reads only what
 * a build has left: before that, it finds no type of it, and reports each import. References are the only
 * thing that is not extended, so a configuration in `folder` that extends the project's own has the compiler
 * read the code itself.
 */
export function standInFor(appPath: string, configPath: string, folder: string): string {
  const text = readConfig(appPath, configPath);
  if (!hasReferences.test(text) || !namesFiles.test(text)) return configPath;
  rmSync(folder, { recursive: true, force: true });
  const place = join(folder, relative(appPath, dirname(configPath)));
  mkdirSync(place, { recursive: true });
  // The compiler looks for packages with types beside the configuration, and in the folders above.
  for (let at = place; at.startsWith(folder); at = dirname(at)) {
    const packages = join(appPath, relative(folder, at), "node_modules");
    if (existsSync(packages)) symlinkSync(packages, join(at, "node_modules"), "junction");
  }
  const standIn = join(place, "tsconfig.json");
  const compilerOptions = {
    composite: false,
    // These two need it.
    declarationMap: false,
    emitDeclarationOnly: false,
    rootDir: null,
    outDir: null,
  };
  writeFileSync(standIn, JSON.stringify({ extends: configPath, compilerOptions }));
  return standIn;
}
