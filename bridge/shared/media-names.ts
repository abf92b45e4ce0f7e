/** What no file system takes in a name. */
// oxlint-disable-next-line no-control-regex
export const invalidMediaNameChars = /[<>:"/\\|?*\u0000-\u001f]/;

/** From the last dot on; empty when that is the first character. */
export function mediaExtension(fileName: string): string {
  const dot = fileName.lastIndexOf(".");
  return dot > 0 ? fileName.slice(dot) : "";
}

export function mediaBaseName(fileName: string): string {
  return fileName.slice(0, fileName.length - mediaExtension(fileName).length);
}
