import { cp, lstat } from "node:fs/promises";
import { basename } from "node:path";

/** Copies a file, or a folder with everything in it, except what `filter` refuses by its path. */
export async function copyDirectory(
  source: string,
  target: string,
  filter: (path: string) => boolean | Promise<boolean> = () => true,
  { excludeNodeModules = false } = {},
): Promise<void> {
  await cp(source, target, {
    recursive: true,
    // Else the links of the copy would lead into the original.
    verbatimSymlinks: true,
    filter: async (path) => {
      const isLeftOut = excludeNodeModules && basename(path) === "node_modules";
      const entry = await lstat(path);
      // Reading a socket or pipe of a running program never ends.
      const isStored = entry.isFile() || entry.isDirectory() || entry.isSymbolicLink();
      return !isLeftOut && isStored && filter(path);
    },
  });
}
