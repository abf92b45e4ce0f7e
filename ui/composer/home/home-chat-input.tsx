/*
 * Composes a prompt that belongs to no chat yet, which is why null stands for the chat throughout.
 * The text lives in a shared atom: the editor row reads and writes it, dictation only writes it,
 * and the page's submit handler is called without it. Enter and the send button both pass through
 * the same check before the page hears of them.
 */
import { useMemo } from "react";
import { useAtom, useAtomValue, useSetAtom } from "jotai";
import type { ReactNode } from "react";
import { homeChatInputValueAtom, homeSelectedAppAtom } from "#ui/base/state/composer.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { type Attachments, useAttachments } from "../attachments/use-attachments.ts";
import { ComposerFrame } from "../composer-frame.tsx";
import { ChatInputEditor } from "../editor/chat-input-editor.tsx";
import { useTypewriterPlaceholder } from "../editor/use-typewriter-placeholder.ts";
import { SendButton } from "../send-button.tsx";
import { ComposerPlusMenu } from "../toolbar/composer-plus-menu.tsx";
import { ComposerToolbar } from "../toolbar/composer-toolbar.tsx";
import { DictationButton, useDictation } from "../voice/dictation.tsx";
import { SpeechDownload } from "../voice/speech-download.tsx";
import { HomeActionTypeSelector, HomeAppSelector } from "./home-selectors.tsx";

interface HomeChatInputProps {
  onSubmit: () => void;
  disabled: boolean;
}

export function HomeChatInput({ onSubmit, disabled }: HomeChatInputProps) {
  const files = useAttachments(null);
  // Taking only the setter leaves this component unsubscribed from the text, so typed and dictated
  // words do not render the frame and toolbar.
  const dictation = useDictation(null, useSetAtom(homeChatInputValueAtom));
  const submit = () => {
    // The button's disabled state does not cover the editor's own submit, so the check is repeated
    // here. Files still pending hold the prompt back.
    if (disabled || files.pendingFiles) return;
    // Stopping is not awaited, so the last recognized words can still reach the atom after the
    // prompt was submitted. Cancelling the speech download calls cancel instead.
    void dictation.recorder.stop();
    onSubmit();
  };
  return (
    <ComposerFrame
      data-testid="home-chat-input-container"
      files={files}
      disabled={disabled}
      strips={<SpeechDownload onCancel={() => dictation.recorder.cancel()} />}
    >
      <InputRow files={files} disabled={disabled} onSubmit={submit}>
        <DictationButton {...dictation} disabled={disabled} />
      </InputRow>
      <ComposerToolbar
        chatId={null}
        className="gap-1 pl-2.5"
        plusMenu={<ComposerPlusMenu chatId={null} onFileSelect={files.addAttachments} />}
      >
        <HomeActionTypeSelector />
        <HomeAppSelector />
      </ComposerToolbar>
    </ComposerFrame>
  );
}

interface InputRowProps extends Pick<HomeChatInputProps, "onSubmit" | "disabled"> {
  files: Attachments;
  children: ReactNode;
}

/** The only part of the composer that renders on a keystroke. */
function InputRow({ files, disabled, onSubmit, children }: InputRowProps) {
  const { t } = useTranslator("chat");
  const [text, setText] = useAtom(homeChatInputValueAtom);
  const app = useAtomValue(homeSelectedAppAtom);
  // Blank text does not count, but an attachment without words is enough.
  const hasContent = text.trim() !== "" || files.attachments.length > 0;
  return (
    <ChatInputEditor
      chatId={null}
      value={text}
      onChange={setText}
      onSubmit={onSubmit}
      onPaste={files.handlePaste}
      disabled={disabled}
      placeholder={
        app
          ? t("composer.home.sendMessage", { name: app.name })
          : t("composer.home.askMorvintStudioBuild")
      }
      placeholderSuffix={!app && <TypedExamples />}
      className="min-h-[108px] pb-2 pl-4"
    >
      {children}
      <SendButton disabled={disabled || !hasContent} onClick={onSubmit} />
    </ChatInputEditor>
  );
}

/**
 * Only keys are kept at module level. They are translated while rendering, so the examples follow
 * a change of t.
 */
const examples = [
  phrase("chat:composer.home.ecommerceStore"),
  phrase("chat:composer.home.informationPage"),
  phrase("chat:composer.home.landingPage"),
];

/**
 * As a component of its own it takes the render for each typed letter, and not the editor row. It
 * is mounted only while no app is selected, so choosing one also ends its timers.
 */
function TypedExamples() {
  const { t } = useTranslator();
  return useTypewriterPlaceholder(useMemo(() => examples.map((example) => t(example)), [t]));
}
