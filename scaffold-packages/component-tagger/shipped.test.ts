/*
 * Keeps this package and the archive that new apps install in step. The archive is found by the
 * version in the manifest, its files are compared with the sources here, and its hash is looked up
 * in the scaffold's lock file.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import manifest from "./package.json" with { type: "json" };

const scaffold = join(import.meta.dirname, "../../scaffold");
const path = `vendor/velkrin-studio-sh-react-vite-component-tagger-${manifest.version}.tgz`;

test("new apps install this very package, from a file of their own", () => {
  for (const file of ["package.json", ...manifest.files]) {
    // Prints one file of the archive without unpacking it to disk; its files lie under `package/`.
    const args = ["-xOzf", join(scaffold, path), `package/${file}`];
    const shipped = execFileSync("tar", args, { encoding: "utf8" });
    expect(shipped).toBe(readFileSync(join(import.meta.dirname, file), "utf8"));
  }
  const { devDependencies } = JSON.parse(readFileSync(join(scaffold, "package.json"), "utf8"));
  expect(devDependencies[manifest.name]).toBe(`file:${path}`);
});

test("the lock file of new apps knows the package, and no machine or registry", () => {
  const lock = readFileSync(join(scaffold, "pnpm-lock.yaml"), "utf8");
  const hash = createHash("sha512").update(readFileSync(join(scaffold, path)));
  // An archive with other bytes has another hash, so the lock file must change with it.
  expect(lock).toContain(`sha512-${hash.digest("base64")}`);
  expect(lock).not.toMatch(/https?:|file:\//);
});
