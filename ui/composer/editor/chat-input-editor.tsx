import { LexicalComposer } from "@lexical/react/LexicalComposer";
import { useLexicalComposerContext } from "@lexical/react/LexicalComposerContext";
import { ContentEditable } from "@lexical/react/LexicalContentEditable";
import { LexicalErrorBoundary } from "@lexical/react/LexicalErrorBoundary";
import { HistoryPlugin } from "@lexical/react/LexicalHistoryPlugin";
import { PlainTextPlugin } from "@lexical/react/LexicalPlainTextPlugin";
import {
  COMMAND_PRIORITY_HIGH,
  DROP_COMMAND,
  KEY_DOWN_COMMAND,
  mergeRegister,
  PASTE_COMMAND,
  RootNode,
} from "lexical";
import {
  Fragment,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useId,
  useRef,
  useState,
} from "react";
import { cn } from "#ui/kit/cn.ts";
import { findFocusedDialog, isUserBusy } from "#ui/base/main-content.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { MentionMenu, mentionOptionId } from "./mention-menu.tsx";
import { $setDirection, MentionNode } from "./mention-node.ts";
import { useEncodedText } from "./use-encoded-text.ts";
import { useSuggestions } from "./use-suggestions.ts";

interface ChatInputEditorProps {
  /** Whose text it holds. */
  chatId: number | null;
  /** With its mentions encoded. */
  value: string;
  onChange: (value: string) => void;
  onSubmit: () => void;
  /** Takes the paste from the editor by preventing its default. */
  onPaste: (event: ClipboardEvent) => void;
  excludeCurrentApp?: boolean;
  placeholder?: string;
  /** Shown after the placeholder, and not read out. */
  placeholderSuffix?: ReactNode;
  disabled?: boolean;
  /** Earlier prompts, newest first. */
  messageHistory?: readonly string[];
  /** For the whole row. Its least height is that of the editable area. */
  className?: string;
  /** The buttons at the right. */
  children?: ReactNode;
}

const editorConfig = {
  namespace: "ChatInput",
  nodes: [MentionNode],
  onError: (error: Error) => console.error(error),
};

/**
 * The text field of both composers, with mentions and the recall of earlier prompts. It stays when
 * the chat changes, and begins anew with the text and the undo history.
 */
export function ChatInputEditor(props: ChatInputEditorProps) {
  const { chatId } = props;
  const [isComposing, setComposing] = useState(false);
  const [shown, setShown] = useState({ chatId, instance: 0 });
  if (shown.chatId !== chatId) {
    // A word that an input method still composes would be written into the next chat's text.
    setShown({ chatId, instance: shown.instance + Number(isComposing) });
    setComposing(false);
  }
  return (
    <LexicalComposer key={shown.instance} initialConfig={editorConfig}>
      <Editor {...props} onComposingChange={setComposing} />
      <Fragment key={chatId}>
        <TakeFocus disabled={props.disabled} />
        <HistoryPlugin />
      </Fragment>
    </LexicalComposer>
  );
}

/** Whenever a chat is shown, or its editor can be used again. */
function TakeFocus({ disabled = false }: { disabled?: boolean }) {
  const [editor] = useLexicalComposerContext();
  const wasDisabled = useRef(false);
  useEffect(() => {
    editor.setEditable(!disabled);
    // A call may end while the user types something else.
    const isTyping = wasDisabled.current && isUserBusy();
    wasDisabled.current = disabled;
    if (disabled || isTyping) return;
    // Not at once: a dialog that closes with its chat is marked as closed a moment later.
    queueMicrotask(() => {
      if (!findFocusedDialog()) editor.focus();
    });
  }, [editor, disabled]);
  return null;
}

interface EditorProps extends ChatInputEditorProps {
  onComposingChange: (isComposing: boolean) => void;
}

const noHistory: readonly string[] = [];

function Editor({
  chatId,
  value,
  onChange,
  onSubmit,
  onPaste,
  excludeCurrentApp = false,
  placeholder,
  placeholderSuffix,
  messageHistory = noHistory,
  className,
  children,
  onComposingChange,
}: EditorProps) {
  const { t } = useTranslator("chat");
  const hint = placeholder ?? t("composer.editor.askToBuild");
  const [editor] = useLexicalComposerContext();
  const menuId = useId();
  const menu = useSuggestions(editor, { chatId, value, excludeCurrentApp, messageHistory });
  useEncodedText(editor, { chatId, value, onChange, ...menu.sources });

  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    // While an input method composes a word, the keys are its own.
    if (event.isComposing) return true;
    if (!menu.handleKey(event)) {
      if (event.key !== "Enter" || event.shiftKey) return false;
      // After the editor's own update, so that the last typed character is part of the text.
      queueMicrotask(onSubmit);
    }
    event.preventDefault();
    return true;
  });
  const handlePaste = useEffectEvent((event: Event) => {
    if (event instanceof ClipboardEvent) onPaste(event);
    return event.defaultPrevented;
  });
  useEffect(
    () =>
      mergeRegister(
        editor.registerNodeTransform(RootNode, $setDirection),
        editor.registerCommand(KEY_DOWN_COMMAND, (key) => handleKey(key), COMMAND_PRIORITY_HIGH),
        editor.registerCommand(PASTE_COMMAND, (paste) => handlePaste(paste), COMMAND_PRIORITY_HIGH),
        // Dropped files are left to the composer around the editor.
        editor.registerCommand(
          DROP_COMMAND,
          ({ dataTransfer }) => Boolean(dataTransfer?.files.length),
          COMMAND_PRIORITY_HIGH,
        ),
      ),
    [editor],
  );

  const isMenuOpen = menu.items.length > 0;
  return (
    <div
      className={cn(
        "flex flex-wrap items-end gap-1 pt-2 pr-2 [anchor-name:--editor] [anchor-scope:--editor]",
        className,
      )}
    >
      <div className="relative grid min-w-0 grow basis-xs grid-cols-1 self-stretch text-read">
        <PlainTextPlugin
          ErrorBoundary={LexicalErrorBoundary}
          contentEditable={
            <ContentEditable
              data-composer-editor
              aria-label={t("composer.editor.message")}
              aria-autocomplete="list"
              aria-controls={isMenuOpen ? menuId : undefined}
              aria-activedescendant={
                isMenuOpen ? mentionOptionId(menuId, menu.highlighted) : undefined
              }
              aria-placeholder={hint}
              placeholder={
                <div className="pointer-events-none absolute inset-x-0 top-0.5 truncate pt-px text-3 select-none">
                  {hint}
                  {placeholderSuffix}
                </div>
              }
              onBlur={menu.close}
              onCompositionStart={() => onComposingChange(true)}
              onCompositionEnd={() => onComposingChange(false)}
              className="max-h-[200px] overflow-y-auto py-[3px] wrap-anywhere outline-none [&>p]:[unicode-bidi:plaintext]"
            />
          }
        />
      </div>
      {/* Where the text would have too little room, the buttons go below it. */}
      <div className="ml-auto flex gap-1">{children}</div>
      {isMenuOpen && (
        <MentionMenu
          id={menuId}
          items={menu.items}
          highlighted={menu.highlighted}
          onHighlight={menu.highlight}
          onChoose={menu.choose}
        />
      )}
    </div>
  );
}
