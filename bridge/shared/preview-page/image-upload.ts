/** The images that the visual editor puts into an app, and the endings that each may have. */
export const uploadImageTypes: ReadonlyMap<string, readonly [string, ...string[]]> = new Map([
  ["image/jpeg", [".jpg", ".jpeg"]],
  ["image/png", [".png"]],
  ["image/gif", [".gif"]],
  ["image/webp", [".webp"]],
]);

export const maxUploadImageBytes = 7.5 * 1024 * 1024;

/** A name that needs no escaping in a path or an address. */
export const uploadImageName = (fileName: string): string => fileName.replaceAll(/[^\w.-]/g, "_");
