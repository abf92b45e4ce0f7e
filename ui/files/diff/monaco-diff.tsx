import { useEffect, useRef } from "react";
import { encodePath } from "../paths.ts";
import { createTextModel, editorOptions, monaco } from "../monaco/monaco.ts";

export interface FileDiff {
  filePath: string;
  oldContent: string;
  newContent: string;
}

export default function MonacoDiff({ filePath, oldContent, newContent }: FileDiff) {
  const container = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (!container.current) return undefined;
    const editor = monaco.editor.createDiffEditor(container.current, {
      ...editorOptions,
      readOnly: true,
      originalAriaLabel: `${filePath} before`,
      modifiedAriaLabel: `Changes of ${filePath}`,
      renderSideBySide: false,
      renderGutterMenu: false,
      renderOverviewRuler: false,
      renderLineHighlight: "none",
      lineDecorationsWidth: 16,
      ignoreTrimWhitespace: false,
      minimap: { enabled: false },
    });
    const modelOf = (text: string) =>
      createTextModel(text, `inmemory://${crypto.randomUUID()}/${encodePath(filePath)}`);
    const models = { original: modelOf(oldContent), modified: modelOf(newContent) };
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
