/*
 * Answers the visual editor's two requests, both run inside the app's folder. An analysis turns
 * the component id into a location, reads that file and describes the element found there.
 * Applying first plans all changes together, then saves the resulting files one after another, so
 * a change that makes the planning fail stops the request before the first save.
 */
import { visualEditingContracts } from "#bridge/contracts/visual-editing.ts";
import { registerContractHandler } from "#bridge/host/registrar.ts";
import { conflictError } from "#bridge/shared/errors.ts";
import { saveEditedFile } from "../files/save-file.ts";
import type { AppServices } from "../services.ts";
import { analyzeElement } from "../visual-editing/analyze.ts";
import { planChanges } from "../visual-editing/plan-changes.ts";
import { findElement, locateComponent, readSourceFile } from "../visual-editing/source-file.ts";
import { workInFolder, writeInFolder } from "../work-in-folder.ts";

/** Tells the visual editor what it may change on a component, and writes its changes. */
export function registerVisualEditingHandlers({ tellRunningApp }: AppServices): void {
  const { analyzeComponent, applyChanges } = visualEditingContracts;
  registerContractHandler(analyzeComponent, (_event, { appId, componentId }) =>
    workInFolder(appId, "analyze-component", async (folder) => {
      const location = locateComponent(componentId);
      const file = await readSourceFile(folder, location.relativePath);
      const element = findElement(file, location);
      if (element) return analyzeElement(file, element);
      const place = `${location.relativePath}:${location.lineNumber}`;
      throw conflictError(
        `The component is no longer at ${place}. Refresh the preview and select it again.`,
      );
    }),
  );
  registerContractHandler(applyChanges, (_event, { appId, changes }) =>
    writeInFolder(appId, "apply-visual-editing-changes", async (folder) => {
      const { files, misplaced } = await planChanges(folder, changes);
      for (const file of files) await saveEditedFile({ appId, folder, tellRunningApp }, file);
      // The window gets positions in its own list. indexOf compares by identity, so planChanges
      // has to hand back the same objects it was given; a copy would yield -1.
      return misplaced.map((change) => changes.indexOf(change));
    }),
  );
}
