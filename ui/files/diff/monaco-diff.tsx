/*
 * Shows two texts of a file in Monaco, read-only. With an old text it builds an inline diff
 * editor; with an empty one it builds a plain editor and marks the whole text as inserted. One
 * effect owns the editor and its models, and builds them anew when the path or either text
 * changes.
 */
import { useEffect, useRef } from "react";
import { phrase } from "#ui/base/translations/translator.ts";
import { encodePath } from "../paths.ts";
import { createTextModel, editorOptions, monaco } from "../monaco/monaco.ts";

export interface FileDiff {
  filePath: string;
  oldContent: string;
  newContent: string;
}

/**
 * Monaco refuses two models with the same URI. The random part keeps the old and the new text of
 * one path apart, and also two views of the same file.
 */
const modelOf = (filePath: string, text: string) =>
  createTextModel(text, `inmemory://${crypto.randomUUID()}/${encodePath(filePath)}`);

const diffOptions = {
  ...editorOptions,
  readOnly: true,
  renderLineHighlight: "none",
  lineDecorationsWidth: 16,
  minimap: { enabled: false },
} satisfies monaco.editor.IEditorOptions;

/** To a diff, an empty text is one empty line, which it would show as deleted. */
function showNewFile(container: HTMLElement, filePath: string, text: string): () => void {
  // The line break at the end begins no line of its own.
  const model = modelOf(filePath, text.replace(/\r?\n$/, ""));
  // The marks cover the full range: a text of two lines and a final line break loses that break
  // above, and two lines are marked, not three.
  const editor = monaco.editor.create(container, {
    ...diffOptions,
    model,
    ariaLabel: String(phrase("home:files.diff.changesOf", { filePath })),
  });
  editor.createDecorationsCollection([
    {
      range: model.getFullModelRange(),
      options: {
        isWholeLine: true,
        className: "line-insert",
        linesDecorationsClassName: "insert-sign codicon codicon-diff-insert",
      },
    },
  ]);
  // The effect returns this function as its cleanup. Disposing an editor does not dispose a model
  // that was passed to it, hence both calls.
  return () => {
    editor.dispose();
    model.dispose();
  };
}

export default function MonacoDiff({ filePath, oldContent, newContent }: FileDiff) {
  const container = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (!container.current) return undefined;
    // This must be returned, or the editor would outlive a change of file.
    if (oldContent === "") return showNewFile(container.current, filePath, newContent);
    const editor = monaco.editor.createDiffEditor(container.current, {
      ...diffOptions,
      originalAriaLabel: String(phrase("home:files.diff.before", { filePath })),
      modifiedAriaLabel: String(phrase("home:files.diff.changesOf", { filePath })),
      renderSideBySide: false,
      renderGutterMenu: false,
      renderOverviewRuler: false,
      ignoreTrimWhitespace: false,
    });
    const models = {
      original: modelOf(filePath, oldContent),
      modified: modelOf(filePath, newContent),
    };
    const viewModel = editor.createViewModel(models);
    editor.setModel(viewModel);
    return () => {
      // In this order, or a diff that is still being computed fails on the missing texts.
      editor.setModel(null);
      viewModel.dispose();
      editor.dispose();
      models.original.dispose();
      models.modified.dispose();
    };
  }, [filePath, oldContent, newContent]);

  return <div ref={container} className="size-full" />;
}
