import { realpath, stat } from "node:fs/promises";
import { findMediaByName, getAppMediaDirs } from "#host/apps/files/media-manifest.ts";
import { isWithin, safeJoin } from "#host/base/safe-paths.ts";

/** The name is URI-encoded, and never ends with the full stop of a sentence. */
const mentions = /@media:([\w.%!~*'()-]*[\w%!~*'()-])/g;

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
  const written = new Set([...text.matchAll(mentions)].map(([, token = ""]) => token));
  const found = await Promise.all(
    [...written].map(async (whole) => {
      for (const token of possibleTokens(whole)) {
        const media = await findMedia(token, appPath);
        if (media) return [[token, media] as const];
      }
      return [];
    }),
  );
  return [...new Map(found.flat()).values()];
}

/** A bracket or an exclamation mark at the end is part of the name, or of the sentence. */
function possibleTokens(written: string): string[] {
  const signs = Array.from(written.matchAll(/\.*[!~*'()]/g), ({ index }) => index);
  return [written, ...signs.toReversed().map((end) => written.slice(0, end))];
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

/** For a title: a prompt from the media library begins with a picture, and others speak of some. */
export const readMediaMentions = (text: string): string =>
  text.replace(mentions, (mention, name: string, at: number) => {
    if (/^$|\n/.test(text.charAt(at - 1))) return " ";
    try {
      return decodeURIComponent(name);
    } catch {
      return mention;
    }
  });

/**
 * Puts the names of the files in place of their mentions: "Replace @old.png with @new.png" says nothing
 * without them. A line of nothing but mentions only attaches the files.
 */
export function nameMentionedMedia(text: string, names: ReadonlyMap<string, string>): string {
  if (names.size === 0) return text;
  const nameIn = (mention: string, written: string) => {
    const token = possibleTokens(written).find((possible) => names.has(possible));
    return token === undefined ? mention : names.get(token)! + written.slice(token.length);
  };
  const isAttachingOnly = (line: string) =>
    line.includes("@media:") &&
    line
      .replace(mentions, (mention, written: string) => (names.has(written) ? "" : mention))
      .trim() === "";
  return text
    .split("\n")
    .filter((line) => !isAttachingOnly(line))
    .map((line) => line.replace(mentions, nameIn))
    .join("\n")
    .trim();
}
