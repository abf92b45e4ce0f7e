import { stat } from "node:fs/promises";
import { basename, join, posix, relative, resolve } from "node:path";
import { z } from "zod";
import { parseJson } from "#bridge/shared/json.ts";
import { withKeyedLock } from "#host/base/keyed-lock.ts";
import { readProjectFile, writeProjectFile } from "#host/base/project-folder.ts";
import { isMissing } from "#host/base/safe-paths.ts";
import { decodeText } from "#host/base/text-encoding.ts";

/** The folders in which an app's media are looked for; the second is that of older versions. */
const mediaFolders = [".morvint/media", ".velkrinStudio/media"] as const;
export const [mediaFolder] = mediaFolders;
export const manifestName = "attachments-manifest.json";
const maxNameLength = 160;

const entryFields = {
  /** Under this name prompts and tools refer to the file, as "attachments:<name>". */
  logicalName: z.string(),
  originalName: z.string(),
  /** The file's name in the media folder. */
  storedFileName: z.string(),
  /** The names that it had there, under which the messages of its chat know it. */
  formerFileNames: z.array(z.string()).optional(),
  mimeType: z.string(),
  sizeBytes: z.number(),
  createdAt: z.string(),
};
// What else an entry may hold is kept as it is.
const entrySchema = z.looseObject(entryFields);
export type MediaManifestEntry = z.infer<z.ZodObject<typeof entryFields>>;

export type NewMediaEntry = Omit<MediaManifestEntry, "logicalName"> & {
  requestedLogicalName: string;
};

export function getAppMediaDir(appFolder: string): string {
  return join(appFolder, mediaFolder);
}

export function getAppMediaDirs(appFolder: string): string[] {
  return mediaFolders.map((folder) => join(appFolder, folder));
}

/** Whether a path names something in the media folder of whatever app. */
export function isInsideMediaFolder(path: string): boolean {
  return /[\\/]\.(morvint|velkrinStudio)[\\/]media[\\/]./.test(resolve(path));
}

/** The well-formed entries of an app's manifest; none when it is missing or damaged. */
export async function readMediaManifest(appFolder: string): Promise<MediaManifestEntry[]> {
  for (const folder of mediaFolders) {
    const bytes = await readProjectFile(appFolder, `${folder}/${manifestName}`);
    if (bytes === null) continue;
    const list = parseJson(decodeText(bytes)?.text ?? "");
    return Array.isArray(list)
      ? list.flatMap((item) => entrySchema.safeParse(item).data ?? [])
      : [];
  }
  return [];
}

/** Readers see the old manifest or the new one, never a part. */
async function writeAppManifest(appFolder: string, entries: MediaManifestEntry[]): Promise<void> {
  const text = JSON.stringify(entries, null, 2);
  await writeProjectFile(appFolder, `${mediaFolder}/${manifestName}`, text);
}

function withManifestLock<T>(appFolder: string, work: () => Promise<T>): Promise<T> {
  return withKeyedLock(`attachments-manifest:${appFolder}`, work);
}

/**
 * Lists files that were put into the app's media folder and returns their entries in the same order.
 * A file that is listed already keeps its entry.
 */
export function storeMediaManifestEntries(
  appFolder: string,
  newEntries: NewMediaEntry[],
): Promise<MediaManifestEntry[]> {
  return withManifestLock(appFolder, () => addMediaManifestEntries(appFolder, newEntries));
}

async function addMediaManifestEntries(
  appFolder: string,
  newEntries: NewMediaEntry[],
): Promise<MediaManifestEntry[]> {
  if (newEntries.length === 0) return [];
  const listed = await readMediaManifest(appFolder);
  const byName = new Map(listed.map((entry) => [entry.logicalName, entry]));
  const usedNames = new Set(byName.keys());
  // A file with several entries keeps the first one.
  const byFile = new Map(
    [...byName.values()].toReversed().map((entry) => [entry.storedFileName, entry]),
  );
  const results = newEntries.map(({ requestedLogicalName, ...fields }) => {
    const known = byFile.get(fields.storedFileName);
    if (known) return known;
    const logicalName = allocateAttachmentName(requestedLogicalName, usedNames);
    const entry = { logicalName, ...fields };
    byName.set(logicalName, entry);
    byFile.set(entry.storedFileName, entry);
    return entry;
  });
  await writeAppManifest(appFolder, [...byName.values()]);
  return results;
}

/** A free name that prompts can hold, made from the one that was asked for; it is used from now on. */
export function allocateAttachmentName(requestedName: string, usedNames: Set<string>): string {
  const segment = requestedName.split(/[\\/]/).at(-1)!.trim() || "attachment";
  const name =
    segment
      // oxlint-disable-next-line no-control-regex -- it would end the name for some programs
      .replace(/```|[<>{}`:\u0000\r\n]/g, "_")
      .slice(0, maxNameLength)
      // Half a character.
      .replace(/[\ud800-\udbff]$/, "")
      .trim() || "attachment";
  const extension = posix.extname(name);
  const base = name.slice(0, name.length - extension.length);
  let free = name;
  for (let n = 2; usedNames.has(free); n++) free = `${base}-${n}${extension}`;
  usedNames.add(free);
  return free;
}

export type StoredAttachment = MediaManifestEntry & { filePath: string };

/** The file that a reference such as "attachments:photo.png" stands for. */
export function resolveAttachment(
  appFolder: string,
  reference: string,
): Promise<StoredAttachment | null> {
  const name = reference.replace(/^attachments:/, "").normalize();
  return findAttachment(appFolder, ({ logicalName }) => logicalName.normalize() === name);
}

/** Null when no entry matches, or its file is gone. */
async function findAttachment(
  appFolder: string,
  matches: (entry: MediaManifestEntry) => boolean,
): Promise<StoredAttachment | null> {
  const entry = (await readMediaManifest(appFolder)).find(matches);
  const filePath = entry && (await findStoredFile(appFolder, entry));
  return filePath ? { ...entry, filePath } : null;
}

/** The file that has such a name in the media folder, or else the one that had it. */
export async function findMediaByName(
  appFolder: string,
  isName: (fileName: string) => boolean,
): Promise<StoredAttachment | null> {
  return (
    (await findAttachment(appFolder, ({ storedFileName }) => isName(storedFileName))) ??
    findAttachment(appFolder, ({ formerFileNames = [] }) => formerFileNames.some(isName))
  );
}

/** The file of that name, if it holds just this. */
export async function findSameMedia(
  appFolder: string,
  name: string,
  bytes: Buffer,
): Promise<StoredAttachment | null> {
  const file = await findMediaByName(appFolder, (own) => own === name);
  const present = file && (await readProjectFile(appFolder, relative(appFolder, file.filePath)));
  return present?.equals(bytes) ? file : null;
}

/**
 * To be called once a file of the media folder has got another name. A generated image gets its entry
 * now, since messages show it under the old name.
 */
export function renameInMediaManifest(
  appFolder: string,
  from: string,
  { storedFileName: to, ...file }: Pick<NewMediaEntry, "storedFileName" | "mimeType" | "sizeBytes">,
): Promise<void> {
  return withManifestLock(appFolder, async () => {
    const names = { requestedLogicalName: to, originalName: to, storedFileName: from };
    const createdAt = new Date().toISOString();
    await addMediaManifestEntries(appFolder, [{ ...file, ...names, createdAt }]);
    const entries = await readMediaManifest(appFolder);
    const renamed = (entry: MediaManifestEntry) => ({
      ...entry,
      storedFileName: to,
      formerFileNames: [...(entry.formerFileNames ?? []), from],
    });
    await writeAppManifest(
      appFolder,
      entries
        // The file that had this name is gone: its attachment would show another one now.
        .filter(({ storedFileName }) => storedFileName !== to)
        .map((entry) => (entry.storedFileName === from ? renamed(entry) : entry)),
    );
  });
}

export const toAttachmentRef = (logicalName: string) => `attachments:${logicalName}`;

/** The entries whose files still exist, in the order of the manifest. */
export async function listStoredAttachments(appFolder: string): Promise<MediaManifestEntry[]> {
  const entries = await readMediaManifest(appFolder);
  const files = await Promise.all(entries.map((entry) => findStoredFile(appFolder, entry)));
  return entries.filter((_, index) => files[index]);
}

async function findStoredFile(
  appFolder: string,
  { storedFileName }: MediaManifestEntry,
): Promise<string | null> {
  for (const folder of getAppMediaDirs(appFolder)) {
    const path = join(folder, basename(storedFileName));
    if (await isFile(path)) return path;
  }
  return null;
}

async function isFile(path: string): Promise<boolean> {
  try {
    return (await stat(path)).isFile();
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

/** Forgets the entries whose files are gone; returns how many. */
export function pruneMediaManifest(appFolder: string): Promise<number> {
  return withManifestLock(appFolder, async () => {
    const entries = await readMediaManifest(appFolder);
    const files = await Promise.all(entries.map((entry) => findStoredFile(appFolder, entry)));
    const kept = entries.filter((_, index) => files[index]);
    if (kept.length < entries.length) await writeAppManifest(appFolder, kept);
    return entries.length - kept.length;
  });
}
