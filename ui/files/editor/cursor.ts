import type { useStore } from "jotai";
import type { editor, IPosition } from "monaco-editor";
import { editorCursorAtom } from "#ui/base/state/panels.ts";
import type { AppFile } from "./edit-states.ts";

/** A line after the end of the text leaves the cursor where it is. */
export function goToLine(view: editor.ICodeEditor, line: number | null): void {
  if (line === null) return;
  const lineNumber = Math.max(1, Math.trunc(line));
  if (lineNumber <= (view.getModel()?.getLineCount() ?? 0)) goTo(view, { lineNumber, column: 1 });
}

function goTo(view: editor.ICodeEditor, { lineNumber, column }: IPosition): void {
  view.setPosition({ lineNumber, column });
  view.revealPositionInCenter({ lineNumber, column });
}

/**
 * Keeps the editor's cursor and the one that the chat tab remembers in step, until the editor is
 * disposed. Whoever sets that one shows its line. Returns whether there was a cursor to restore.
 */
export function rememberCursor(
  view: editor.ICodeEditor,
  { appId, filePath: path }: AppFile,
  store: ReturnType<typeof useStore>,
): boolean {
  let isNoting = false;
  const restore = () => {
    const cursor = store.get(editorCursorAtom);
    if (isNoting || cursor?.appId !== appId || cursor.path !== path) return false;
    goTo(view, cursor);
    return true;
  };
  view.onDidDispose(store.sub(editorCursorAtom, restore));
  view.onDidChangeCursorPosition(({ position: { lineNumber, column } }) => {
    isNoting = true;
    store.set(editorCursorAtom, { appId, path, lineNumber, column });
    isNoting = false;
  });
  return restore();
}
