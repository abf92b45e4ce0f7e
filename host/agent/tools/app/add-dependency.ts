import { stripVTControlCharacters } from "node:util";
import { z } from "zod";
import { markOutsideText } from "#bridge/shared/outside-text.ts";
import { VelkrinStudioError } from "#bridge/shared/errors.ts";
import { installation, recordChange, wholeProject } from "#host/apps/changes/record.ts";
import { isWorkspace } from "#host/apps/framework.ts";
import { workInFolder } from "#host/apps/work-in-folder.ts";
import {
  executeAddDependency,
  installOperation,
  listFoldersWithPackages,
} from "#host/runner/dependencies/add-dependency.ts";
import { ExecuteAddDependencyError } from "#host/runner/dependencies/install-error.ts";
import { fitLastLines } from "#bridge/shared/fit-lines.ts";
import { defineTool } from "../../tool-set/tool.ts";
import { announceChange } from "../files/change-files.ts";

/** pnpm's progress, and the boxes in which it advises commands that only we may run. */
const decoration = /^(?:\++|[╭│╰].*)$/;

const addedToRoot = "They are in the root's package.json.";

/** Packages and registries write into it what they like, as a reason why a version is outdated. */
const markOutput = (text: string) => markOutsideText(text, "the package manager");

export const addDependencyTool = defineTool({
  name: "add_dependency",
  effect: "edits",
  isEssential: true,
  beginsItself: true,
  needsCode: true,
  summary: "Add an npm package dependency to the project.",
  description: "Install npm packages.",
  input: z.object({
    packages: z.array(z.string()).min(1),
    dev: z.boolean().optional(),
  }),
  failure: () => "Error adding dependency",
  run: (input, call) =>
    announceChange(call, async () => {
      try {
        const { appId, requestId: record } = call;
        const { installResults, warningMessages, note } = await workInFolder(
          appId,
          installOperation,
          async (folder) => {
            call.begin();
            const install = () => executeAddDependency({ ...input, appPath: folder });
            const place = { folder, record, command: installation };
            const { result, changes } = await recordChange(place, wholeProject, install);
            const manifest = changes.filter(({ path }) => path === "package.json");
            await call.knownFiles.follow(manifest, "the change");
            return { ...result, note: await notePlace(folder) };
          },
        );
        const output = [installResults, ...warningMessages].filter(Boolean).join("\n");
        const lines = stripVTControlCharacters(output)
          .split(/\r?\n/)
          .filter((line) => !decoration.test(line));
        const result = fitLastLines(lines, call.maxLength / 4, () => "[...]");
        return { paths: ["package.json"], needsFullSync: true, result: markOutput(result) + note };
      } catch (error) {
        if (!(error instanceof ExecuteAddDependencyError)) throw error;
        if (error.originalError instanceof VelkrinStudioError) throw error.originalError;
        // The error's message only names the command; the details say what the package manager said. They
        // begin on a line of their own: a failure may be quoted by its first, which would open their mark.
        const details = markOutput(error.displayDetails);
        throw new Error(`The installation failed.\n${details}`, { cause: error });
      }
    }),
});

/** Tells the model when the packages may belong elsewhere. */
async function notePlace(folder: string): Promise<string> {
  if (await isWorkspace(folder))
    return `\n${addedToRoot} Where only one part of this workspace uses them, move them into that part's own.`;
  const others = (await listFoldersWithPackages(folder)).join(" or ");
  return (
    others &&
    `\n${addedToRoot} If only ${others} uses them, remove them from it, and install them in that folder.`
  );
}
