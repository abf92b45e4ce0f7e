/*
 * Wraps the Google Drive calls for finding, creating, changing and deleting files and folders.
 * They all go through driveApiFetch, which chooses the address, adds an access token and turns an
 * unsuccessful response into a DriveApiError; some callers recognise expected outcomes by its
 * status or body. JSON answers are parsed by schemas, so a malformed one throws and is not
 * mistaken for missing data. Listing, creating and updating all report a file's id and
 * modification time.
 */
import { randomBytes } from "node:crypto";
import { extname } from "node:path";
import { z } from "zod";
import { ErrorKind, VelkrinStudioError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { googleAddresses } from "#host/core/service-addresses.ts";
import { fetchWithTimeout } from "../rate-limit.ts";
import { urlPath } from "../url-path.ts";
import { getGoogleDriveAccessToken } from "./account.ts";

const logger = createLogger("google_drive_client");

const folderType = "application/vnd.google-apps.folder";
/**
 * Half an hour, because uploads and downloads carry whole files.
 */
const transferTimeoutMs = 30 * 60_000;

const mimeTypes: Record<string, string> = {
  ".json": "application/json",
  ".js": "text/javascript",
  ".ts": "text/plain",
  ".tsx": "text/plain",
  ".jsx": "text/plain",
  ".txt": "text/plain",
  ".css": "text/css",
  ".html": "text/html",
  ".md": "text/markdown",
  ".csv": "text/csv",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".svg": "image/svg+xml",
};

/**
 * A call must name in its fields parameter whatever its schema requires: Drive leaves out the
 * rest, and parsing would then throw.
 */
const idSchema = z.object({ id: z.string() });
const versionSchema = idSchema.extend({ modifiedTime: z.string() });
const fileSchema = versionSchema.extend({
  name: z.string(),
  parents: z.array(z.string()).default([]),
  trashed: z.boolean(),
});
// `files` is required: a response that is misread as an empty folder would delete the project.
const pageSchema = z.object({
  files: z.array(versionSchema.extend({ name: z.string(), mimeType: z.string() })),
  nextPageToken: z.string().optional(),
});

/** One state of one file on Drive. */
export type DriveVersion = z.infer<typeof versionSchema>;

/**
 * Carries the status and the whole body for callers to inspect, while the message shows only the
 * first 300 characters.
 */
class DriveApiError extends VelkrinStudioError {
  readonly status: number;
  readonly body: string;

  constructor(status: number, body: string) {
    super(`Google Drive request failed (${status}). ${body.slice(0, 300)}`, ErrorKind.External);
    this.status = status;
    this.body = body;
  }
}

async function driveApiFetch(
  path: string,
  query: Record<string, string>,
  { headers, ...init }: Omit<RequestInit, "headers"> & { headers?: Record<string, string> } = {},
): Promise<Response> {
  const { drive, driveUpload } = googleAddresses();
  // The query tells the kind of call: uploadType selects the upload address, and either uploadType
  // or alt=media brings the long time limit.
  const isUpload = "uploadType" in query;
  const url = `${isUpload ? driveUpload : drive}${path}?${new URLSearchParams(query).toString()}`;
  const isTransfer = isUpload || query.alt === "media";
  // Authorization comes last, so headers from the caller cannot replace it. The time limit of a
  // transfer starts before the token is fetched, so a refresh counts against it.
  const response = await fetchWithTimeout("Google Drive", url, {
    ...init,
    ...(isTransfer && { signal: AbortSignal.timeout(transferTimeoutMs) }),
    headers: { ...headers, Authorization: `Bearer ${await getGoogleDriveAccessToken()}` },
  });
  if (response.ok) return response;
  const body = await response.text();
  logger.error(`Drive API error ${response.status} for ${url}: ${body}`);
  throw new DriveApiError(response.status, body);
}

const filePath = (id: string) => urlPath`/files/${id}`;
/**
 * Quotes a text for a Drive search. The name Bob's becomes 'Bob\'s'; without the backslash its
 * quote would end the string early and change the query.
 */
const literal = (text: string) => `'${text.replaceAll(/['\\]/g, "\\$&")}'`;

/**
 * Other errors are thrown again, so that a failed request is not taken for a missing file.
 */
function ignoreNotFound(error: unknown): undefined {
  if (error instanceof DriveApiError && error.status === 404) return undefined;
  throw error;
}

/** The files by name; of two with one name, the newer. Folders and Google's documents have no bytes. */
export async function listDriveFolderFiles(folderId: string): Promise<Map<string, DriveVersion>> {
  const files = new Map<string, DriveVersion>();
  let pageToken: string | undefined;
  do {
    const response = await driveApiFetch("/files", {
      q: `${literal(folderId)} in parents and trashed=false`,
      fields: "nextPageToken,files(id,name,mimeType,modifiedTime)",
      orderBy: "modifiedTime",
      pageSize: "1000",
      ...(pageToken && { pageToken }),
    });
    const page = pageSchema.parse(await response.json());
    // Entries arrive with the oldest change first, and set overwrites, which is how the newer of
    // two files with one name wins.
    for (const { name, mimeType, ...version } of page.files)
      if (!mimeType.startsWith("application/vnd.google-apps.")) files.set(name, version);
    // If a later page fails, the error discards the partial map, so a caller never takes half a
    // listing for the whole.
    pageToken = page.nextPageToken;
  } while (pageToken);
  return files;
}

/**
 * Searches directly under the root only. Of several matches it takes the first in the answer, and
 * no order is requested.
 */
export async function findTopLevelDriveFolder(name: string): Promise<string | undefined> {
  const response = await driveApiFetch("/files", {
    q: `mimeType='${folderType}' and name=${literal(name)} and 'root' in parents and trashed=false`,
    fields: "files(id,name)",
  });
  return z.object({ files: z.array(idSchema) }).parse(await response.json()).files[0]?.id;
}

/** Undefined for a file or folder that is deleted or in the bin. */
export async function findDriveFile(id: string) {
  // Drive still answers for a file in the bin, so the trashed flag has to be requested and checked
  // below.
  const fields = "id,name,modifiedTime,parents,trashed";
  const response = await driveApiFetch(filePath(id), { fields }).catch(ignoreNotFound);
  const file = response && fileSchema.parse(await response.json());
  return file?.trashed ? undefined : file;
}

/**
 * Without parentId, JSON.stringify drops the undefined parents and Drive uses the root. Names need
 * not be unique there, so a second call makes a second folder.
 */
export async function createDriveFolder(name: string, parentId?: string): Promise<string> {
  const response = await driveApiFetch(
    "/files",
    { fields: "id" },
    {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ name, mimeType: folderType, parents: parentId && [parentId] }),
    },
  );
  return idSchema.parse(await response.json()).id;
}

export async function createDriveFile(
  parentId: string,
  name: string,
  content: Buffer,
): Promise<DriveVersion> {
  // Random, so that the content is most unlikely to contain the delimiter, which would cut the
  // file short.
  const boundary = `velkrinstudio-drive-${randomBytes(8).toString("hex")}`;
  // The last element ends the header line and, with the separator from join, adds the blank line
  // after which the bytes must begin.
  const head = [
    `--${boundary}`,
    "Content-Type: application/json; charset=UTF-8",
    "",
    JSON.stringify({ name, parents: [parentId] }),
    `--${boundary}`,
    `Content-Type: ${driveMimeTypeForPath(name)}`,
    "\r\n",
  ].join("\r\n");
  // The parts are joined as buffers, because a detour through a string would damage binary
  // content.
  const response = await driveApiFetch(
    "/files",
    { uploadType: "multipart", fields: "id,modifiedTime" },
    {
      method: "POST",
      headers: { "Content-Type": `multipart/related; boundary=${boundary}` },
      body: Buffer.concat([Buffer.from(head), content, Buffer.from(`\r\n--${boundary}--`)]),
    },
  );
  return versionSchema.parse(await response.json());
}

/** Undefined for a file that the user has put there himself: Google lets the application only read it. */
export async function updateDriveFileContent(
  id: string,
  name: string,
  content: Buffer<ArrayBuffer>,
): Promise<DriveVersion | undefined> {
  // Replaces the bytes only: the name is not sent, and serves to choose the content type.
  const response = await driveApiFetch(
    filePath(id),
    { uploadType: "media", fields: "id,modifiedTime" },
    {
      method: "PATCH",
      headers: { "Content-Type": driveMimeTypeForPath(name) },
      body: content,
    },
  ).catch((error: unknown) => {
    // The body is searched because the status alone does not tell this refusal from others.
    if (error instanceof DriveApiError && error.body.includes("appNotAuthorizedToFile"))
      return undefined;
    throw error;
  });
  return response && versionSchema.parse(await response.json());
}

/**
 * Holds the whole file in memory. Unlike findDriveFile, it throws when the file is gone.
 */
export async function downloadDriveFile(id: string): Promise<Uint8Array> {
  return (await driveApiFetch(filePath(id), { alt: "media" })).bytes();
}

/** A file or folder that is gone already counts as deleted. */
export async function deleteDriveFile(id: string): Promise<void> {
  // Drive deletes at once, without using the bin, and a folder takes its contents along.
  await driveApiFetch(filePath(id), {}, { method: "DELETE" }).catch(ignoreNotFound);
}

/**
 * PHOTO.PNG gives image/png, since case is ignored; a name such as Makefile has no extension and
 * goes as plain bytes.
 */
function driveMimeTypeForPath(path: string): string {
  return mimeTypes[extname(path).toLowerCase()] ?? "application/octet-stream";
}
