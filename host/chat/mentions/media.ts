import { realpath, stat } from "node:fs/promises";
import { findMediaByName, getAppMediaDirs } from "#host/apps/files/media-manifest.ts";
import { isWithin, safeJoin } from "#host/base/safe-paths.ts";

/** The name is URI-encoded, and never ends with the full stop of a sentence. */
const mentions = /(?:(?<! ) +)?@media:([\w.%!~*'()-]*[\w%!~*'()-]) */g;

export interface MentionedMedia {
  /** As it is written in the prompt. */
  token: string;
  fileName: string;
  filePath: string;
  sizeBytes: number;
}

/** The files of the app's media folders that the text mentions, each once. */
export async function resolveMediaMentions(
  text: string,
  appPath: string,
): Promise<MentionedMedia[]> {
  const tokens = new Set([...text.matchAll(mentions)].map(([, token = ""]) => token));
  const found = await Promise.all([...tokens].map((token) => findMedia(token, appPath)));
  return found.filter((media) => media !== undefined);
}

async function findMedia(token: string, appPath: string): Promise<MentionedMedia | undefined> {
  try {
    const fileName = decodeURIComponent(token);
    const found = await findFile(fileName, appPath);
    // The user may have renamed it since he wrote the prompt.
    const renamed = found ? null : await findMediaByName(appPath, (name) => name === fileName);
    const media = found ?? (renamed && (await findFile(renamed.storedFileName, appPath)));
    return media ? { token, ...media } : undefined;
  } catch {
    // A name that is malformed is ordinary text.
    return undefined;
  }
}

async function findFile(fileName: string, appPath: string) {
  for (const folder of getAppMediaDirs(appPath)) {
    try {
      const filePath = safeJoin(folder, fileName);
      const stats = await stat(filePath);
      const [root, realPath] = await Promise.all([appPath, filePath].map((path) => realpath(path)));
      // A link must not lead out of the project: what is mentioned goes to the model.
      if (root && realPath && isWithin(root, realPath) && stats.isFile())
        return { fileName, filePath, sizeBytes: stats.size };
    } catch {
      // So is one that leaves the folder or names nothing.
    }
  }
  return undefined;
}

export const removeAllMediaMentions = (text: string): string => text.replace(mentions, " ");

export function removeMediaMentions(text: string, media: readonly MentionedMedia[]): string {
  if (media.length === 0) return text;
  const isResolved = (name: string) => media.some(({ token }) => token === name);
  return text
    .replace(mentions, (mention, name: string) => (isResolved(name) ? " " : mention))
    .trim();
}
