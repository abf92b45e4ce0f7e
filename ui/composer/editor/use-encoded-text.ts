import { $getRoot, type LexicalEditor, SKIP_DOM_SELECTION_TAG } from "lexical";
import { useEffectEvent, useLayoutEffect, useRef } from "react";
import { withoutHiddenLetters } from "#bridge/shared/hidden-letters.ts";
import { useChatRef } from "#ui/base/hooks/use-chat-state.ts";
import { findFocusedDialog, findTypingField } from "#ui/base/main-content.ts";
import { decodeMentions, type MentionNames, type MentionTarget } from "./mention-encoding.ts";
import { $appendContent, $getEncodedText, $setContent } from "./mention-node.ts";

interface EncodedText {
  chatId: number | null;
  value: string;
  onChange: (value: string) => void;
  targets: readonly MentionTarget[];
  names: MentionNames;
}

/** Marks the updates that show a text from outside; they are no edits. */
const fromOutside = "from-outside";
/** For so long after an edit the user counts as typing. */
const typingPauseMs = 1500;

/** Keeps the editor's content and the composer text, whose mentions are encoded, in step. */
export function useEncodedText(
  editor: LexicalEditor,
  { chatId, value, onChange, targets, names }: EncodedText,
): void {
  const lastEditRef = useChatRef<{ text: string; at: number } | null>(chatId, null);
  const shownChatId = useRef<number | null>(undefined);

  const reportEdit = useEffectEvent(() => {
    const text = withoutHiddenLetters(editor.getEditorState().read(() => $getEncodedText(targets)));
    lastEditRef.current = { text, at: performance.now() };
    onChange(text);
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
    const isOtherChat = shownChatId.current !== chatId;
    shownChatId.current = chatId;
    const edit = lastEditRef.current;
    if (value === edit?.text) return;
    lastEditRef.current = null;
    const pieces = decodeMentions(value, names);
    const shown = editor.getEditorState().read($getText);
    const isShown = pieces.map(({ text }) => text).join("") === shown;
    // Text of another chat with the same words may be selected, or stand for other mentions.
    if (isShown && !(isOtherChat && shown)) return;

    // Dictated words arrive whenever they are recognized, also in the middle of a typed word.
    const isAddedWhileTyping =
      edit?.text && value.startsWith(edit.text) && performance.now() - edit.at < typingPauseMs;
    const $show = isAddedWhileTyping
      ? () => $appendContent(decodeMentions(value.slice(edit.text.length), names))
      : () => $setContent(pieces);
    const tag = isElsewhere(editor) ? [fromOutside, SKIP_DOM_SELECTION_TAG] : fromOutside;
    editor.update($show, { tag, discrete: true });
  }, [editor, chatId, value, names, lastEditRef]);
}

const $getText = () => $getRoot().getTextContent();

/** Placing the editor's cursor would take the focus from there. */
function isElsewhere(editor: LexicalEditor): boolean {
  const place = findFocusedDialog() ?? findTypingField();
  return Boolean(place) && place !== editor.getRootElement();
}
