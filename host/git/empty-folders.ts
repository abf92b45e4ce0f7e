import { rmdir } from "node:fs/promises";
import { dirname, join } from "node:path";

/** Git knows none, so those that a file leaves go with it. */
export async function removeEmptyFolders(path: string, file: string): Promise<void> {
  try {
    for (let folder = dirname(file); folder !== "."; folder = dirname(folder))
      await rmdir(join(path, folder));
  } catch {
    // The folder still holds something.
  }
}
