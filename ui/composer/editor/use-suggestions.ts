/*
 * Turns what is typed in an editor into the entries of a menu and moves, picks or closes them by
 * key. An editor listener derives the query before the cursor, its trigger picks the source list,
 * and an empty editor can recall earlier prompts instead. The highlight and the closed mark are
 * stored with the query or text they belong to, so they lapse by comparison and need no reset. The
 * owner passes keys to handleKey and acts itself on those that return false.
 */
import type { LexicalEditor } from "lexical";
import { useEffect, useState } from "react";
import { anyCase } from "#bridge/shared/any-case.ts";
import { useChatState } from "#ui/base/hooks/use-chat-state.ts";
import { decodeMentions, encodingOf, type MentionQuery, mentionsApp } from "./mention-encoding.ts";
import { $completeMention, $getMentionQuery, $setContent } from "./mention-node.ts";
import { matchingItems, type MentionItem, useMentionSources } from "./use-mention-sources.ts";

interface SuggestionOptions {
  chatId: number | null;
  value: string;
  excludeCurrentApp: boolean;
  /** Newest first. */
  messageHistory: readonly string[];
}

/** The menu of an editor: the mentions that fit what is being typed, or the earlier prompts. */
export function useSuggestions(
  editor: LexicalEditor,
  { chatId, value, excludeCurrentApp, messageHistory }: SuggestionOptions,
) {
  const query = useMentionQuery(editor);
  const sources = useMentionSources({ wantsSkills: query?.trigger === "/" });
  const [isRecalling, setRecalling] = useChatState(chatId, () => false);
  /** What the user did to the menu counts only until the typed text changes. */
  const [steered, setSteered] = useChatState<
    { at: unknown; index?: number; isClosed?: true } | undefined
  >(chatId, () => undefined);
  // Queries compare by identity and recalled text by value, so one more typed letter makes the
  // stored index or closed mark stale.
  const at = isRecalling ? value : query;
  const { index, isClosed } = (steered?.at === at && steered) || {};

  // An app is left out if the text already mentions it, or if it is the current one and the caller
  // excludes that.
  const isOffered = ({ type, value: name }: MentionItem) =>
    type !== "app" ||
    !((excludeCurrentApp && name === sources.currentAppName) || mentionsApp(value, name));

  const findItems = (): MentionItem[] => {
    if (isRecalling) {
      const prompts = messageHistory.map((text) => ({ type: "history", value: text }) as const);
      // Matching runs newest first so that the limit drops the oldest, then the newest goes to the
      // end.
      return matchingItems(prompts, value.trim()).toReversed();
    }
    if (!query || isClosed) return [];
    return query.trigger === "/"
      ? matchingItems(sources.shortcuts, query.text)
      : matchingItems(sources.targets, query.text, isOffered);
  };
  const items = findItems();
  // The user is writing something new.
  if (isRecalling && items.length === 0) setRecalling(false);
  // Recalling starts at the last entry, so Infinity becomes 2 for three items. Without items the
  // result is -1, which finds no item in handleKey.
  const highlighted = Math.min(index ?? (isRecalling ? Infinity : 0), items.length - 1);
  const highlight = (next: number) => setSteered({ at, index: next });

  const close = () => {
    setRecalling(false);
    // Without this mark, the menu of the same query would show again at once.
    if (query) setSteered({ at: query, isClosed: true });
  };

  const choose = (item: MentionItem) => {
    setRecalling(false);
    editor.update(() => {
      if (item.type === "history") $setContent(decodeMentions(item.value, sources.names));
      else $completeMention(chipOf(item));
    });
  };

  /** "Show it at /" and "Put it under /en" end like a skill, and are to be sent. */
  const isMeant = (item: MentionItem): boolean => {
    // A command that is the whole text is always meant. Elsewhere its name must start with the
    // typed letters, and a bare "/" is not enough.
    if (query?.trigger !== "/" || value.trim() === `/${query.text}`) return true;
    return query.text !== "" && anyCase(item.value).startsWith(anyCase(query.text));
  };

  /** Returns whether the key was meant for the menu. */
  const handleKey = ({ key, shiftKey }: KeyboardEvent): boolean => {
    const item = items[highlighted];
    if (!item) {
      const recalls = key === "ArrowUp" && value.trim() === "" && messageHistory.length > 0;
      if (recalls) {
        setRecalling(true);
        // An index left from an earlier recall of the same blank text would otherwise apply again.
        setSteered(undefined);
      }
      return recalls;
    }
    // Once an arrow key has set the index, Enter picks the entry even if the text looks like
    // prose.
    if (key === "Enter" && !isRecalling && index === undefined && !isMeant(item)) return false;
    // From 0 it wraps to the end: with three items, 0 gives 2 and 2 gives 1.
    if (key === "ArrowUp") highlight((highlighted || items.length) - 1);
    else if (key === "ArrowDown") highlight((highlighted + 1) % items.length);
    else if ((key === "Enter" || key === "Tab") && !shiftKey) choose(item);
    else if (key === "Escape") close();
    else return false;
    return true;
  };

  return { sources, items, highlighted, highlight, choose, close, handleKey };
}

function chipOf({ type, ...item }: MentionItem) {
  if (type === "skill" || type === "shortcut" || type === "history")
    return { text: `/${item.value}`, encoding: `/${item.value}` };
  return { text: `@${item.value}`, encoding: encodingOf({ type, ...item }) };
}

/** Returns the same object for as long as the query is the same. */
function useMentionQuery(editor: LexicalEditor): MentionQuery | null {
  const [query, setQuery] = useState<MentionQuery | null>(null);
  useEffect(
    () =>
      editor.registerUpdateListener(({ editorState }) => {
        const next = editorState.read($getMentionQuery);
        // Keeping the last object skips a render and keeps the user's steering valid, since that
        // is compared by identity.
        setQuery((last) =>
          last?.trigger === next?.trigger && last?.text === next?.text ? last : next,
        );
      }),
    [editor],
  );
  return query;
}
