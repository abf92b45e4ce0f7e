import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { fileManagerContracts } from "#bridge/contracts/file-manager.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { locateEntry } from "#host/base/project-folder.ts";
import type { ChangeProject } from "./project.ts";

export function registerCreateFile(changeProject: ChangeProject): void {
  registerContractHandler(fileManagerContracts.createFile, (_event, { appId, path }) =>
    changeProject(appId, async ({ folder, stage }) => {
      const { relativePath, fullPath } = await locateEntry(folder, path);
      await mkdir(dirname(fullPath), { recursive: true });
      await writeFile(fullPath, "", { flag: "wx" });
      await stage(relativePath);
    }),
  );
}
