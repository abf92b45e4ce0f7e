import { useQueryClient } from "@tanstack/react-query";
import { useStore } from "jotai";
import { useEffect, useEffectEvent, useLayoutEffect, useRef } from "react";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { editorOptions, monaco } from "../monaco/monaco.ts";
import { useFirstFocus } from "../use-first-focus.ts";
import { ConflictBanner } from "./conflict-banner.tsx";
import { goToLine, rememberCursor } from "./cursor.ts";
import { type AppFile, useEditState } from "./edit-states.ts";
import { FileEditorHeader } from "./file-editor-header.tsx";
import { OpenFile } from "./open-file.ts";

interface LoadedFileEditorProps extends AppFile {
  /** The text on the disk: another object for each time that it was read. */
  read: { text: string; readAt: number };
  initialLine: number | null;
  persistCursor: boolean;
  onFocus: () => void;
}

/** Shows one file for its whole life: give it a key. */
export default function LoadedFileEditor(props: LoadedFileEditorProps) {
  const { appId, filePath, read, initialLine, persistCursor } = props;
  const { t } = useTranslator("home");
  const store = useStore();
  const queryClient = useQueryClient();
  const container = useRef<HTMLDivElement>(null);
  const opened = useRef<{ view: monaco.editor.ICodeEditor; file: OpenFile }>(null);
  const { isDirty, isSaving, hasConflict } = useEditState({ appId, filePath });
  const onFocus = useEffectEvent(props.onFocus);

  const open = useEffectEvent((element: HTMLElement) => {
    const texts = {
      saved: t("preview.fileSaved"),
      conflict: t("preview.notSavedChangedOnDisk", { path: filePath }),
    };
    const file = OpenFile.retain({ appId, filePath }, read.text, { store, queryClient, texts });
    const view = monaco.editor.create(element, { ...editorOptions, model: file.model });
    view.onDidFocusEditorText(() => onFocus());
    view.onDidBlurEditorText(() => void file.save());
    view.onKeyDown((event) => {
      if (!(event.ctrlKey || event.metaKey) || event.keyCode !== monaco.KeyCode.KeyS) return;
      // The browser would save the page.
      event.preventDefault();
      void file.save();
    });
    const isRestored = persistCursor && rememberCursor(view, { appId, filePath }, store);
    if (!isRestored) goToLine(view, initialLine);
    return { view, file };
  });

  // A layout effect is cleaned up while the editor is still in the page and knows its focus.
  useLayoutEffect(() => {
    if (!container.current) return undefined;
    const { view, file } = (opened.current = open(container.current));
    return () => {
      if (view.hasTextFocus()) void file.save();
      view.dispose();
      file.release();
    };
  }, []);

  useFirstFocus(
    () => read.text === "",
    () => opened.current?.view.focus(),
  );
  // Also the same text: a file that had vanished may be back, as after a change of the branch.
  useEffect(() => opened.current?.file.receive(read), [read]);

  const shownLine = useRef(initialLine);
  useEffect(() => {
    if (opened.current && initialLine !== shownLine.current)
      goToLine(opened.current.view, initialLine);
    shownLine.current = initialLine;
  }, [initialLine]);

  return (
    <div className="flex h-full min-w-0 flex-col">
      <FileEditorHeader
        path={filePath}
        hasUnsavedChanges={isDirty}
        isSaving={isSaving}
        onSave={() => void opened.current?.file.save()}
      />
      {hasConflict && (
        <ConflictBanner
          onDiscard={() => void opened.current?.file.discardEdits()}
          onOverwrite={() => void opened.current?.file.save({ overwrite: true })}
        />
      )}
      <div ref={container} className="min-h-0 flex-1" />
    </div>
  );
}
