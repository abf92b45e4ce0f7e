import { readFileSync } from "node:fs";
import { join, posix } from "node:path";
import { parseSync } from "oxc-parser";
import { globSync } from "tinyglobby";

const root = join(import.meta.dirname, "..");

export const isTestCode = (file: string) =>
  /^(testing|e2e|bench)\/|^ui\/app\/gallery\/|\.test\.tsx?$|\/test-support\//.test(file);

export const productFiles = globSync("{bridge,host,ui,worker}/**/*.{ts,tsx}", { cwd: root }).filter(
  (file) => !isTestCode(file),
);

export const sourceOf = (file: string) => readFileSync(join(root, file), "utf8");

/** The files and packages that a file imports: for values or types, statically or on demand. */
export function importsOf(file: string): string[] {
  const source = sourceOf(file);
  const { module } = parseSync(file, source);
  const specifiers = [
    ...module.staticImports.map(({ moduleRequest }) => moduleRequest.value),
    ...module.staticExports.flatMap(({ entries }) =>
      entries.flatMap(({ moduleRequest }) => moduleRequest?.value ?? []),
    ),
    // The parser does not list `import("...")` where it names a type.
    ...Array.from(source.matchAll(/\bimport\(\s*"([^"]+)"/g), ([, specifier = ""]) => specifier),
  ];
  return [...new Set(specifiers)].map((specifier) => {
    if (specifier.startsWith("#")) return specifier.slice(1);
    return specifier.startsWith(".") ? posix.join(posix.dirname(file), specifier) : specifier;
  });
}
