import { $getRoot, type LexicalEditor } from "lexical";
import { useEffectEvent, useLayoutEffect, useRef } from "react";
import { decodeMentions, type MentionNames, type MentionTarget } from "./mention-encoding.ts";
import { $getEncodedText, $setContent } from "./mention-node.ts";

interface EncodedText {
  value: string;
  onChange: (value: string) => void;
  targets: readonly MentionTarget[];
  names: MentionNames;
}

/** Marks the updates that show a text from outside; they are no edits. */
const fromOutside = "from-outside";

/** Keeps the editor's content and the composer text, whose mentions are encoded, in step. */
export function useEncodedText(
  editor: LexicalEditor,
  { value, onChange, targets, names }: EncodedText,
): void {
  const lastEdit = useRef<string>(null);

  const reportEdit = useEffectEvent(() => {
    lastEdit.current = editor.getEditorState().read(() => $getEncodedText(targets));
    onChange(lastEdit.current);
  });
  useLayoutEffect(
    () =>
      editor.registerUpdateListener(({ editorState, prevEditorState, tags }) => {
        const [before, after] = [prevEditorState, editorState].map((state) => state.read($getText));
        if (before !== after && !tags.has(fromOutside)) reportEdit();
      }),
    [editor],
  );

  useLayoutEffect(() => {
    // Rebuilding moves the cursor, so it never follows an edit or happens without need.
    if (value === lastEdit.current) return;
    lastEdit.current = null;
    const pieces = decodeMentions(value, names);
    const shown = editor.getEditorState().read($getText);
    if (pieces.map(({ text }) => text).join("") === shown) return;
    editor.update(() => $setContent(pieces), { tag: fromOutside, discrete: true });
  }, [editor, value, names]);
}

const $getText = () => $getRoot().getTextContent();
