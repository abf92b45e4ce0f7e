/*
 * Puts a button beside a file that adds its mention to the chat input, which lives in a shared
 * atom. The updater receives the current text, so the button need not subscribe to the input.
 */
import { useSetAtom } from "jotai";
import { AtSign } from "lucide-react";
import { escapeRegExp } from "#bridge/shared/escaping.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { chatInputValueAtom } from "#ui/base/state/chats.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Appends a mention of the file, unless the text has it already. */
export function withFileMention(text: string, path: string): string {
  const token = `@file:${path}`;
  // The token must stand between whitespace or the ends of the text, so a mention of a.tsx does
  // not count as one of a.ts. Escaping keeps the dots of a path literal.
  if (new RegExp(`(?:^|\\s)${escapeRegExp(token)}(?:\\s|$)`).test(text)) return text;
  const start = text.trimEnd();
  // The closing space lets the user type on without running into the path.
  return start === "" ? `${token} ` : `${start} ${token} `;
}

export function MentionButton({ path }: { path: string }) {
  const { t } = useTranslator("home");
  const setInput = useSetAtom(chatInputValueAtom);
  return (
    <IconButton
      size="xs"
      label={t("mentionFileInChat")}
      onClick={() => setInput((text) => withFileMention(text, path))}
    >
      <AtSign />
    </IconButton>
  );
}
