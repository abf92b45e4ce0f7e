/*
 * Registers the change of a chat project's folder. Null is stored as it is, while a path must
 * first pass checkedDirectory; the record changes only after both checks have succeeded.
 */
import { chatProjectContracts } from "#bridge/contracts/chat-project.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { updateApp } from "../../app-records.ts";
import { assertChatProject } from "../../chat-project-files.ts";
import { checkedDirectory } from "../../checked-directory.ts";

/** The files of the project stay where they are. */
export function registerSetDirectory(): void {
  registerContractHandler(
    chatProjectContracts.setDirectory,
    (_event, { projectId, directory: chosen }) => {
      assertChatProject(projectId);
      const directory = chosen === null ? null : checkedDirectory(chosen);
      updateApp(projectId, { directory });
    },
  );
}
