import { basename, join } from "node:path";
import { shippedTemplateId } from "#bridge/shared/built-in-templates.ts";
import { externalError } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { applicationFolder } from "#host/core/project-files.ts";
import { readSettings } from "#host/core/settings/index.ts";
import { copyDirectory } from "../files/copy-tree.ts";
import { copyAppTree } from "../folders/copy-project.ts";
import { templateCatalog } from "./catalog.ts";
import { fetchTemplateRepo } from "./repository-cache.ts";

const log = createLogger("createFromTemplate");

/** Fills an app's folder with a template; without an id, with the one that the user has selected. */
export async function copyTemplateIntoApp({
  fullAppPath,
  templateId = readSettings().selectedTemplateId,
}: {
  fullAppPath: string;
  templateId?: string;
}): Promise<void> {
  if (templateId === shippedTemplateId) {
    await copyAppTree(join(applicationFolder, "scaffold"), fullAppPath);
    return;
  }
  const { githubUrl } = await templateCatalog.getTemplateById(templateId);
  if (!githubUrl) throw externalError(`Template ${templateId} has no GitHub URL`);
  await fetchTemplateRepo(githubUrl, (folder) => copyRepoContents(folder, fullAppPath));
}

/** Copies the files of a repository without its history and without installed packages. */
async function copyRepoContents(from: string, to: string): Promise<void> {
  await copyDirectory(from, to, (path) => {
    const isExcluded = [".git", "node_modules"].includes(basename(path));
    if (isExcluded) log.info(`Excluding ${path} from copy`);
    return !isExcluded;
  });
}
