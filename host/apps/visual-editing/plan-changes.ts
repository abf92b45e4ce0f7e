import type { VisualEditingChange } from "#bridge/contracts/visual-editing.ts";
import { applyEdits, editElement, type TextEdit } from "./edit-element.ts";
import { findElement, locateComponent, readSourceFile } from "./source-file.ts";
import { ImageUploads } from "./uploads.ts";

/**
 * The new content of every file that the changes touch, images first. It writes nothing, so one
 * change that can't be placed leaves the whole app as it was.
 */
export async function planChanges(
  folder: string,
  changes: readonly VisualEditingChange[],
): Promise<Map<string, string | Buffer>> {
  const uploads = new ImageUploads(folder);
  const sources = new Map<string, string>();
  const byFile = Map.groupBy(
    changes,
    ({ componentId }) => locateComponent(componentId).relativePath,
  );
  for (const [path, changesOfFile] of byFile) {
    const file = await readSourceFile(folder, path);
    const edits: TextEdit[] = [];
    for (const change of changesOfFile) {
      const element = findElement(file, locateComponent(change.componentId), change);
      const imageSrc = change.imageUpload ? await uploads.add(change.imageUpload) : change.imageSrc;
      edits.push(...editElement(file, element, { ...change, imageSrc }));
    }
    const code = applyEdits(file.code, edits);
    if (code !== file.code) sources.set(file.relativePath, code);
  }
  return new Map<string, string | Buffer>([...uploads.files, ...sources]);
}
