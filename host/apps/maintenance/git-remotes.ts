import { createLogger } from "#host/base/logging.ts";
import { readProjectFile, writeProjectFile } from "#host/base/project-folder.ts";
import { listProjectFolders } from "../names.ts";

const logger = createLogger("git_remote_scrub");

const configFile = ".git/config";
/** With a token that a program gets by a sign-in. A name or a token of his own the user has put there himself. */
const credentials = /(https?:\/\/)[^@/\s]*gh[ou]_[^@/\s]*@(github\.com)(?=[/:\s]|$)/gi;

/** Older versions wrote their tokens into the addresses of GitHub remotes; removes them. Never fails. */
export async function scrubGitRemoteTokens(): Promise<void> {
  try {
    const scrubbed = await Promise.all(listProjectFolders().map(scrubConfig));
    const count = scrubbed.filter(Boolean).length;
    if (count > 0) {
      logger.info(`Scrubbed embedded GitHub credentials from ${count} app git config(s)`);
    }
  } catch (error) {
    logger.warn("Failed to scrub GitHub tokens from git remotes:", error);
  }
}

async function scrubConfig(appFolder: string): Promise<boolean> {
  // This encoding brings back every byte, whatever the file is written in.
  const bytes = await readProjectFile(appFolder, configFile).catch(() => null);
  const text = bytes?.toString("latin1");
  const clean = text?.replace(credentials, "$1$2");
  if (clean === undefined || clean === text) return false;

  try {
    await writeProjectFile(appFolder, configFile, Buffer.from(clean, "latin1"));
    return true;
  } catch (error) {
    logger.warn(`Failed to scrub credentials from ${appFolder}:`, error);
    return false;
  }
}
