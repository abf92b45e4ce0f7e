/*
 * Resolves the paths that sandbox scripts name to real paths on disk, or refuses them. A path is
 * judged twice: as written, before the disk is consulted, and again after links are resolved,
 * because a harmless name may lead elsewhere. Files, folders and `attachments:` references share
 * `locate` but differ in what they permit: a secret file may be resolved for reading, whereas
 * folders get no such allowance and attachments must lie in a media folder.
 */
import { realpath } from "node:fs/promises";
import { relative } from "node:path";
import { ErrorKind, validationError, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { getAppMediaDirs, resolveAttachment } from "#host/apps/files/media-manifest.ts";
import { isDotenvName, isSecretPath } from "#host/base/secret-files.ts";
import { isMissing, isWithin, safeJoin } from "#host/base/safe-paths.ts";

/**
 * Matches a whole segment in any letter case: `src/.GIT/config` is caught, `.gitignore` is not.
 */
const protectedFolder = /^(\.git|node_modules|\.ssh|\.aws|\.config)$/i;

interface Allowance {
  /** A file that holds secrets may be read, with these masked. */
  allowSecretFile?: boolean;
}

const refuse = (what: string, path: string) =>
  new VelkrinStudioError(`Sandbox scripts cannot ${what}: ${path}`, ErrorKind.Precondition);

/** Whether a path is one that commonly holds credentials. */
export function isSandboxProtectedPath(path: string, { allowSecretFile }: Allowance = {}): boolean {
  const segments = path.split(/[\\/]/);
  if (segments.some((segment) => protectedFolder.test(segment))) return true;
  // The allowance lifts only the test for secret files. A folder with a dotenv name stays refused
  // even then, which is why the last segment is left out of the first test.
  return segments.slice(0, -1).some(isDotenvName) || (!allowSecretFile && isSecretPath(path));
}

function assertSandboxGuestPath(path: string, allowance?: Allowance): void {
  if (path === "") throw validationError("File path is required.");
  if (/^(\/|[a-z]:[\\/])/i.test(path))
    throw validationError("Absolute paths are not allowed in sandbox scripts.");
  if (/^(~\/|\\\\)/.test(path))
    throw validationError("Home and UNC paths are not allowed in sandbox scripts.");
  // Compares whole segments, so `a/../b` is refused and `a..b` passes.
  if (path.split(/[\\/]/).includes(".."))
    throw validationError("Path traversal is not allowed in sandbox scripts.");
  if (isSandboxProtectedPath(path, allowance)) throw refuse("access protected path", path);
}

/** Finds the real path of the file that a script names. A link is judged by where it leads. */
export async function resolveGuestFile(appPath: string, path: string): Promise<string> {
  if (path.startsWith("attachments:")) return resolveGuestAttachment(appPath, path);
  const allowance = { allowSecretFile: true };
  assertSandboxGuestPath(path, allowance);
  const { realPath, inApp } = await locateFile(appPath, safeJoin(appPath, path), path);
  // The second check sees the target: `notes.txt` linking to `.git/config` passes the first and
  // fails here. The error names the path as the script wrote it.
  if (isSandboxProtectedPath(inApp, allowance)) throw refuse("access protected path", path);
  return realPath;
}

async function resolveGuestAttachment(appPath: string, reference: string): Promise<string> {
  const attachment = await resolveAttachment(appPath, reference);
  if (!attachment)
    throw new VelkrinStudioError(`Attachment not found: ${reference}`, ErrorKind.NotFound);
  const { realPath } = await locateFile(appPath, attachment.filePath, reference);
  // The media folders are resolved as well, since a real path can only be compared with real
  // folders. One that cannot be resolved becomes null and is skipped.
  const folders = await Promise.all(
    getAppMediaDirs(appPath).map((folder) => realpath(folder).catch(() => null)),
  );
  if (!folders.some((folder) => folder && isWithin(folder, realPath)))
    throw refuse("access files outside attachment storage", reference);
  return realPath;
}

/** Returns the real folder, and its path in the app. */
export async function resolveGuestFolder(appPath: string, path: string) {
  assertSandboxGuestPath(path);
  const place = await locate(appPath, safeJoin(appPath, path), `Directory not found: ${path}`);
  // Comes before the protected check, as `inApp` describes a place in the app only when the folder
  // is inside.
  if (!place.isInside) throw refuse("list files outside the app", path);
  if (isSandboxProtectedPath(place.inApp)) throw refuse("access protected path", path);
  return place;
}

async function locateFile(appPath: string, fullPath: string, displayPath: string) {
  const place = await locate(appPath, fullPath, `File not found: ${displayPath}`);
  if (!place.isInside) throw refuse("access files outside the app", displayPath);
  return place;
}

async function locate(appPath: string, fullPath: string, notFound: string) {
  // If the app folder is itself reached through a link, its files would seem to lie outside unless
  // the root is resolved too.
  const root = await realpath(appPath);
  const realPath = await realpath(fullPath).catch((error: unknown) => {
    // Only a missing file becomes NotFound; other failures pass on unchanged.
    throw isMissing(error) ? new VelkrinStudioError(notFound, ErrorKind.NotFound) : error;
  });
  // Windows separators become slashes, so `inApp` has one form everywhere. For the app folder
  // itself it is "".
  const inApp = relative(root, realPath).replaceAll("\\", "/");
  return { realPath, inApp, isInside: isWithin(root, realPath) };
}
