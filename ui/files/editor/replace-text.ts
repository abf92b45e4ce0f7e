import type { editor } from "monaco-editor";
import { findEdits } from "#bridge/shared/merge-texts.ts";

/** Replaces only the lines that differ, so that cursors and scroll positions stay where they are. */
export function replaceText(model: editor.ITextModel, text: string): void {
  const shown = model.getValue();
  if (shown === text) return;
  const lineCount = model.getLineCount();
  // A text without an end after its last line goes on behind it, and not in a line of its own.
  const placeOf = (line: number) =>
    line < lineCount
      ? { lineNumber: line + 1, column: 1 }
      : { lineNumber: lineCount, column: model.getLineMaxColumn(lineCount) };
  const edits = findEdits(shown, text)?.map(({ start, end, lines }) => {
    const added = lines.join("");
    // The end of the last line stays: a cursor behind the new text would else go to the next line.
    const keepsEnd = start < end && end < lineCount && added.endsWith("\n");
    const from = placeOf(start);
    const to = keepsEnd ? { lineNumber: end, column: model.getLineMaxColumn(end) } : placeOf(end);
    const range = {
      startLineNumber: from.lineNumber,
      startColumn: from.column,
      endLineNumber: to.lineNumber,
      endColumn: to.column,
    };
    return { range, text: keepsEnd ? added.slice(0, -1) : added };
  });
  model.pushStackElement();
  model.pushEditOperations(null, edits ?? [{ range: model.getFullModelRange(), text }], () => null);
  model.pushStackElement();
}
