/** How names that people type become names of apps, folders and repositories, on both sides. */
import { betweenWords } from "./word-joiners.ts";

export const maxFolderNameLength = 80;
/**
 * File systems allow 255 bytes. The rest is left for a number that makes the name unique, and for what
 * build tools add when they name a file of their cache after the project's folder.
 */
const maxNameBytes = 200;
const maxRepoNameLength = 60;
/** A window hangs while it lays out a name that is as long as a pasted document. */
export const maxAppNameLength = 255;

const reservedDeviceName = /^(con|prn|aux|nul|(com|lpt)[1-9])$/i;

/** Cuts by whole characters, however many units each one takes. */
export function truncateCodePoints(text: string, limit: number): string {
  // Never fewer units than characters.
  return text.length <= limit ? text : Array.from(text).slice(0, limit).join("");
}

/** As much of a name as every file system takes. */
export function truncateFileName(name: string): string {
  // Encodes whole characters only, as many as fit.
  const { read } = new TextEncoder().encodeInto(name, new Uint8Array(maxNameBytes));
  return name.slice(0, read);
}

const truncateFolderName = (name: string) =>
  truncateFileName(truncateCodePoints(name, maxFolderNameLength));

/** Names of devices, which nothing can have on Windows, whatever extension follows. */
export function isReservedDeviceName(name: string): boolean {
  return reservedDeviceName.test(name.split(".", 1)[0]!.trimEnd());
}

/** The name under which an app is stored and shown. */
export function normalizeAppName(name: string): string {
  return (
    truncateCodePoints(collapseBlanks(name).trim(), maxAppNameLength).trimEnd() || "Untitled App"
  );
}

/** Line breaks and tabs are blanks; other control characters are nothing. */
function collapseBlanks(text: string): string {
  // oxlint-disable-next-line no-control-regex -- these are what is taken out
  return text.replace(/[\u0000-\u0008\u000e-\u001f]/g, "").replace(/\s+/g, " ");
}

/** The name of the folder that a new app with this name gets. */
export function slugifyAppName(name: string): string {
  const words = splitCamelCase(name)
    .normalize("NFD")
    // In other scripts the marks make other letters, as "й" of "и".
    .replace(/(?<=\p{Script=Latin})[\u0300-\u036f]+/gu, "")
    .normalize("NFC")
    .toLowerCase()
    .replace(betweenWords, "-")
    .replace(/^-|-$/g, "");
  const slug = truncateFolderName(words).replace(/-$/, "") || "untitled-app";
  return isReservedDeviceName(slug) ? `${slug}-app` : slug;
}

function splitCamelCase(text: string): string {
  return text.replace(/([A-Z])([A-Z][a-z])/g, "$1-$2").replace(/([a-z0-9])([A-Z])/g, "$1-$2");
}

/** A folder name that somebody typed, with only what no folder may have taken out. */
export function sanitizeAppFolderName(text: string): string {
  const name = collapseBlanks(text.replace(/[<>:"|?*/\\]/g, "-"))
    .replace(/-{2,}/g, "-")
    .trim()
    .replace(/^[-. ]+/, "");
  const short = cutFolderName(name) || "untitled-app";
  return isReservedDeviceName(short) ? withAppSuffix(short) : short;
}

/** Makes another name of a reserved one, and keeps its extension. */
export function withAppSuffix(name: string): string {
  const dot = name.indexOf(".");
  const end = dot === -1 ? name.length : dot;
  return cutFolderName(`${name.slice(0, end)}-app${name.slice(end)}`);
}

function cutFolderName(name: string): string {
  return truncateFolderName(name).replace(/[-. ]+$/, "");
}

/** The name of the repository or hosted project that an app is published as. */
export function toRepoSlug(title: string): string {
  const slug = splitCamelCase(title)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
  return slug.slice(0, maxRepoNameLength).replace(/-$/, "") || "untitled";
}

/** For a name of which nothing is left, such as a Korean one: it would silently become "untitled". */
export const explainLostName = (title: string): string | undefined =>
  /[a-z0-9]/i.test(title) ? undefined : "The name needs a letter from a to z, or a digit.";

/** Latin letters that no accent makes of another one. */
const plainLetters = new Map(
  Object.entries({
    ß: "ss",
    æ: "ae",
    œ: "oe",
    ø: "o",
    ł: "l",
    đ: "d",
    ð: "d",
    þ: "th",
    ı: "i",
    ə: "e",
    ħ: "h",
  }),
);

/** What a new repository or hosted project could be called: "cafe" for "Café", where the slug is "caf". */
export const suggestRepoName = (appName: string) =>
  toRepoSlug(
    slugifyAppName(appName).replace(/\p{L}/gu, (letter) => plainLetters.get(letter) ?? letter),
  );
