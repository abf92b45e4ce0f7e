import type { VisualEditingChange } from "#bridge/contracts/visual-editing.ts";
import { type EditedFile, fileVersionOf } from "../files/save-file.ts";
import { applyEdits, editElement, type TextEdit } from "./edit-element.ts";
import { findElement, locateComponent, readSourceFile } from "./source-file.ts";
import { ImageUploads } from "./uploads.ts";

interface ChangePlan {
  /** The new content of every file that the changes touch, images first. */
  files: EditedFile[];
  /** Those whose element has changed or gone since. They must not keep back the others. */
  misplaced: VisualEditingChange[];
}

/** It writes nothing, so one change that can't be made leaves the whole app as it was. */
export async function planChanges(
  folder: string,
  changes: readonly VisualEditingChange[],
): Promise<ChangePlan> {
  const uploads = new ImageUploads(folder);
  const sources: EditedFile[] = [];
  const misplaced: VisualEditingChange[] = [];
  const byFile = Map.groupBy(
    changes,
    ({ componentId }) => locateComponent(componentId).relativePath,
  );
  for (const [path, changesOfFile] of byFile) {
    const file = await readSourceFile(folder, path);
    const edits: TextEdit[] = [];
    for (const change of changesOfFile) {
      const element = findElement(file, locateComponent(change.componentId), change);
      if (!element) {
        misplaced.push(change);
        continue;
      }
      const imageSrc = change.imageUpload ? await uploads.add(change.imageUpload) : change.imageSrc;
      edits.push(...editElement(file, element, { ...change, imageSrc }));
    }
    const content = applyEdits(file.code, edits);
    if (content !== file.code)
      sources.push({ path: file.relativePath, content, seen: fileVersionOf(file.code) });
  }
  const images = Array.from(uploads.files, ([path, content]) => ({ path, content }));
  return { files: [...images, ...sources], misplaced };
}
