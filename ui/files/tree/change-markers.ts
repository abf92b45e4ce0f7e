/*
 * Works out which rows of the file tree carry a change marker. Unsaved and uncommitted paths each
 * become a set that also holds their parent folders, so a lookup by path serves files and folders
 * alike.
 */
import { useMemo } from "react";
import type { UncommittedFile } from "#bridge/contracts/git.ts";
import { useUncommittedFiles } from "#ui/base/data/use-repository-status.ts";
import { useUnsavedFilePaths } from "../editor/edit-states.ts";
import { ancestorFolderPaths, parentFolderPath } from "../paths.ts";

export type FileChangeMarker = "unsaved" | "uncommitted";

/** A huge untracked folder is one entry that ends with "/"; it stands for all its files. */
function collectUncommittedPaths(
  uncommitted: readonly Pick<UncommittedFile, "path" | "status">[],
  files: readonly string[],
): string[] {
  // A deleted file would otherwise mark the folders it used to be in.
  const paths = uncommitted.filter(({ status }) => status !== "deleted").map(({ path }) => path);
  const newFolders = new Set(paths.filter((path) => path.endsWith("/")));
  if (newFolders.size === 0) return paths;
  // Climbs one folder at a time: for "new/sub/b.ts" it tries "new/sub/", then "new/", and gives up
  // at the project's folder.
  const isInNewFolder = (path: string): boolean => {
    const folder = parentFolderPath(path);
    return folder !== "" && (newFolders.has(`${folder}/`) || isInNewFolder(folder));
  };
  return [...paths.filter((path) => !newFolders.has(path)), ...files.filter(isInNewFolder)];
}

/**
 * Walks `paths` twice, so it needs a collection, not a one-time iterator.
 */
const withFolders = (paths: Iterable<string>) => new Set([...paths, ...ancestorFolderPaths(paths)]);

/** Returns the marker of a file, or of a folder that contains marked files. */
export function useChangeMarkers(appId: number, files: readonly string[]) {
  const { uncommittedFiles } = useUncommittedFiles(appId);
  const unsavedPaths = useUnsavedFilePaths(appId);
  const unsaved = useMemo(() => withFolders(unsavedPaths), [unsavedPaths]);
  const uncommitted = useMemo(
    () => withFolders(collectUncommittedPaths(uncommittedFiles, files)),
    [uncommittedFiles, files],
  );
  return (path: string): FileChangeMarker | undefined => {
    // Unsaved wins when a path is in both sets.
    if (unsaved.has(path)) return "unsaved";
    return uncommitted.has(path) ? "uncommitted" : undefined;
  };
}
