import { readFileSync } from "node:fs";
import { join } from "node:path";
import { managedPnpmDir } from "../processes/managed-tools.ts";

export const newestMajor = 11;

/** The major version of the pnpm which the host has installed, else of the one that it prefers. */
export function managedPnpmMajor(): number {
  try {
    const manifest = readFileSync(join(managedPnpmDir(), "node_modules/pnpm/package.json"), "utf8");
    return Number.parseInt((JSON.parse(manifest) as { version: string }).version) || newestMajor;
  } catch {
    return newestMajor;
  }
}
