import type { editor } from "monaco-editor";

/** Replaces only the lines that differ, so that cursors and scroll positions stay where they are. */
export function replaceText(model: editor.ITextModel, text: string): void {
  const shown = model.getValue();
  if (shown === text) return;
  const [before, after] = [shown.split(/(?<=\n)/), text.split(/(?<=\n)/)];
  const shorter = Math.min(before.length, after.length);
  let head = 0;
  while (head < shorter && before[head] === after[head]) head++;
  let tail = 0;
  while (head + tail < shorter && before.at(-1 - tail) === after.at(-1 - tail)) tail++;

  const start = model.getPositionAt(before.slice(0, head).join("").length);
  const end = model.getPositionAt(before.slice(0, before.length - tail).join("").length);
  const range = {
    startLineNumber: start.lineNumber,
    startColumn: start.column,
    endLineNumber: end.lineNumber,
    endColumn: end.column,
  };
  const edit = { range, text: after.slice(head, after.length - tail).join("") };
  model.pushStackElement();
  model.pushEditOperations(null, [edit], () => null);
  model.pushStackElement();
}
