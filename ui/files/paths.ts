// Paths are relative to the project's folder and separated by "/"; the folder itself is "".

export const joinRelativePath = (folder: string, name: string): string =>
  folder === "" ? name : `${folder}/${name}`;

export const parentFolderPath = (path: string): string =>
  path.slice(0, Math.max(0, path.lastIndexOf("/")));

/** Every folder that contains one of the paths, at any depth. */
export function ancestorFolderPaths(paths: Iterable<string>): Set<string> {
  const folders = new Set<string>();
  for (const path of paths) {
    let folder = parentFolderPath(path);
    while (folder !== "" && !folders.has(folder)) {
      folders.add(folder);
      folder = parentFolderPath(folder);
    }
  }
  return folders;
}

/** Null while the project's folder is unknown. */
export function absolutePathOf(rootPath: string | undefined, path: string): string | null {
  if (!rootPath) return null;
  return `${rootPath.replace(/[/\\]+$/, "")}/${path.replace(/^[/\\]+/, "")}`;
}

/** The path as part of a URL, without leading slashes. */
export const encodePath = (path: string): string =>
  path.replace(/^\/+/, "").split("/").map(encodeURIComponent).join("/");
