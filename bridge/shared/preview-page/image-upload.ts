/** The images that the visual editor puts into an app, and the endings that each may have. */
export const uploadImageTypes: ReadonlyMap<string, readonly [string, ...string[]]> = new Map([
  ["image/jpeg", [".jpg", ".jpeg"]],
  ["image/png", [".png"]],
  ["image/gif", [".gif"]],
  ["image/webp", [".webp"]],
]);

export const maxUploadImageBytes = 7.5 * 1024 * 1024;

/** A name for a path or an address. Letters of other scripts stay, or their pictures are all "____.jpg". */
export const uploadImageName = (fileName: string): string =>
  fileName.normalize("NFC").replaceAll(/[^\p{L}\p{M}\p{N}_.-]/gu, "_");
