import { execFileSync } from "node:child_process";
import { mkdirSync, readlinkSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { createLogger } from "#host/base/logging.ts";

const log = createLogger("linux_libcurl_shim");

const wanted = "libcurl-gnutls.so.4";
const substitute = "libcurl.so.4";

/**
 * The shipped git is linked with a library that some distributions have under another name only. For
 * them a folder with a link of the wanted name is made below `userData`; null where none is needed.
 */
export function createLibcurlShim(
  userData: string,
  listLibraries: () => string = runLdconfig,
): string | null {
  try {
    const libraries = parseLibraries(listLibraries());
    if (libraries.has(wanted)) return null;
    const target = libraries.get(substitute);
    if (target === undefined) {
      log.warn(`${wanted} missing and no ${substitute} found; git over https may fail`);
      return null;
    }
    const folder = join(userData, "native-shims");
    const link = join(folder, wanted);
    if (targetOf(link) !== target) {
      mkdirSync(folder, { recursive: true });
      rmSync(link, { recursive: true, force: true });
      symlinkSync(target, link);
      log.info(`Created libcurl shim: ${link} -> ${target}`);
    }
    return folder;
  } catch (error) {
    log.error("Failed to set up libcurl shim:", error);
    return null;
  }
}

function runLdconfig(): string {
  for (const program of ["/usr/sbin/ldconfig", "/sbin/ldconfig", "ldconfig"]) {
    try {
      const output = execFileSync(program, ["-p"], {
        encoding: "utf8",
        stdio: ["ignore", "pipe", "ignore"],
      });
      if (parseLibraries(output).size > 0) return output;
    } catch {
      // The next one may be there.
    }
  }
  log.warn("ldconfig not found or returned no libraries");
  return "";
}

/** The path of each library by its name; of several, the linker takes the first. */
function parseLibraries(output: string): Map<string, string> {
  const libraries = new Map<string, string>();
  for (const [, name, flags, path] of output.matchAll(/^\s*(\S+) \((.*?)\)\s*=>\s*(\S.*?)\s*$/gm)) {
    if (process.arch === "x64" && !flags!.includes("x86-64")) continue;
    if (!libraries.has(name!)) libraries.set(name!, path!);
  }
  return libraries;
}

function targetOf(link: string): string | null {
  try {
    return readlinkSync(link);
  } catch {
    return null;
  }
}
