/*
 * Decides which file names the media library accepts and builds the new name for a rename. A
 * file's type comes from its extension alone, without a look at its content.
 */
import { validationError } from "#bridge/shared/errors.ts";
import { invalidMediaNameChars, mediaExtension } from "#bridge/shared/media-names.ts";

/** Only files of these types belong to the library. */
const mediaMimeTypes: ReadonlyMap<string, string> = new Map([
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".png", "image/png"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
]);

/**
 * The names "." and ".." are matched as a whole, so "a..png" passes this part.
 */
const isForbidden = (name: string) => /^\.\.?$/.test(name) || invalidMediaNameChars.test(name);

export function mediaMimeTypeOf(fileName: string): string | undefined {
  return mediaMimeTypes.get(mediaExtension(fileName).toLowerCase());
}

export function validateMediaFileName(fileName: string): void {
  if (fileName.trim() === "") throw validationError("File name is required");
  if (isForbidden(fileName)) throw validationError("Invalid file name");
  if (!mediaMimeTypeOf(fileName)) throw validationError("Unsupported media file extension");
}

/** The file's name with another base name; its extension stays, in lower case. */
export function renamedMediaFileName(fileName: string, newBaseName: string): string {
  const baseName = newBaseName.trim();
  if (baseName === "") throw validationError("New image name is required");
  const newName = baseName + mediaExtension(fileName).toLowerCase();
  // The limit counts bytes, not letters: 125 times "é" with ".png" makes 254 and fits, 126 times
  // makes 256 and doesn't.
  if (isForbidden(baseName) || Buffer.byteLength(newName) > 255)
    throw validationError("Invalid image name");
  // Renaming Photo.PNG to "Photo" passes, since the result is Photo.png.
  if (newName === fileName)
    throw validationError("New image name must be different from current name");
  return newName;
}
