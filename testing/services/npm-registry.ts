/*
 * Answers package managers from a fixed table of names and versions. Asked for a package, it
 * returns metadata whose tarball links lead back to the same path; asked for such a link, it has
 * pack build the archive on the spot.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { LocalService } from "./server.ts";

/** A registry for the real package managers, whose packages hold nothing but a package.json. */
export class NpmRegistry implements LocalService {
  readonly path = "/npm";
  readonly #versions: Record<string, string[]>;

  /** The versions of each package, the latest last. */
  constructor(versions: Record<string, string[]>) {
    this.#versions = versions;
  }

  env(url: string) {
    return { npm_config_registry: `${url}/` };
  }

  respond(request: Request, path: string): Response {
    const [, encodedName = "", tarballVersion] = /^\/([^/]+)(?:\/-\/(.+)\.tgz)?$/.exec(path) ?? [];
    const name = decodeURIComponent(encodedName);
    const versions = this.#versions[name];
    if (!versions) return Response.json({ error: "Not found" }, { status: 404 });
    if (tarballVersion) return new Response(pack({ name, version: tarballVersion }));
    const manifests = versions.map((version) => [
      version,
      { name, version, dist: { tarball: `${request.url}/-/${version}.tgz` } },
    ]);
    return Response.json({
      name,
      "dist-tags": { latest: versions.at(-1) },
      versions: Object.fromEntries(manifests),
    });
  }
}

/**
 * Package managers expect the files below one folder in the archive. Running tar inside the
 * temporary folder keeps the paths relative, and the folder is removed even if tar fails.
 */
function pack(manifest: { name: string; version: string }): Uint8Array<ArrayBuffer> {
  const folder = mkdtempSync(join(tmpdir(), "morvint-package-"));
  try {
    mkdirSync(join(folder, "package"));
    writeFileSync(join(folder, "package", "package.json"), JSON.stringify(manifest));
    return new Uint8Array(execFileSync("tar", ["czf", "-", "package"], { cwd: folder }));
  } finally {
    rmSync(folder, { recursive: true });
  }
}
