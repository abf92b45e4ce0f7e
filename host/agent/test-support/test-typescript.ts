import { mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { applicationFolder } from "#host/core/project-files.ts";

/** Gives a folder one of our own compilers: version 6 has the programming interface, 7 does not. */
export function installTypeScript(folder: string, major: 6 | 7): void {
  const source = join(
    applicationFolder,
    "node_modules",
    major === 6 ? "typescript6" : "typescript",
  );
  mkdirSync(join(folder, "node_modules"), { recursive: true });
  symlinkSync(source, join(folder, "node_modules", "typescript"), "junction");
}

/** The smallest library keeps the compiler fast. */
export const tsconfig = JSON.stringify({
  compilerOptions: {
    strict: true,
    lib: ["es5"],
    types: [],
    module: "esnext",
    moduleResolution: "bundler",
  },
  include: ["src"],
});
