import { open } from "node:fs/promises";

/** Waits until what a program has written there is on the disk. After a power cut, a new file may else be empty. */
export async function flushFile(path: string): Promise<void> {
  const handle = await open(path, "r+");
  try {
    await handle.datasync();
  } finally {
    await handle.close();
  }
}
