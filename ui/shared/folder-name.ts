/** The last part of a path on any system. */
export function folderNameOf(path: string): string {
  return path
    .replace(/[\\/]+$/, "")
    .split(/[\\/]/)
    .at(-1)!;
}
