/*
 * Draws one library item, a theme or a prompt, as a card with its title, kind, text and actions.
 * `item.type` picks the label, icon and hue as well as the set of actions, while `textsOf` gives
 * both kinds the same three texts, so the layout is shared.
 */
import { FileText, Palette } from "lucide-react";
import { Badge } from "#ui/kit/badge.tsx";
import { Card } from "#ui/kit/card.tsx";
import { richText } from "#ui/base/translations/rich-text.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { type LibraryItem, textsOf } from "./library-items.ts";
import { PromptCardActions } from "./prompts/prompt-card-actions.tsx";
import { SlashCommand } from "./slash-command.tsx";
import { ThemeCardActions } from "./themes/theme-card-actions.tsx";

/**
 * The keys are the values of `item.type`, so a new kind of item needs an entry here.
 */
const libraryItemKinds = {
  theme: { label: phrase("home:library.theme"), Icon: Palette, hue: "purple" },
  prompt: { label: phrase("home:library.prompt"), Icon: FileText, hue: "teal" },
} as const;

export function LibraryItemCard({ item }: { item: LibraryItem }) {
  const { t } = useTranslator("home");
  const { label, Icon, hue } = libraryItemKinds[item.type];
  const { title, description, body } = textsOf(item);
  // The line about the chat shows only for a prompt with a slug. The body can take the focus, so
  // that the keyboard can scroll a text taller than its box.
  return (
    <Card role="article" aria-label={title} className="flex flex-col gap-2 p-3 pb-2">
      <div className="flex items-center gap-2">
        <Icon className="shrink-0 text-2" />
        <h2 className="own-direction min-w-0 flex-1 truncate font-semibold">{title}</h2>
        <Badge hue={hue}>
          <Icon />
          {t(label)}
        </Badge>
      </div>
      {description && (
        <p className="own-direction text-small wrap-anywhere text-2">{description}</p>
      )}
      {item.type === "prompt" && item.data.slug && (
        <p className="text-small text-2">
          {richText(t("library.useInChat"), { command: <SlashCommand name={item.data.slug} /> })}
        </p>
      )}
      <pre
        tabIndex={0}
        className="own-direction max-h-thumb-lg grow overflow-y-auto rounded-2 border bg-sunken px-2.5 py-2 text-code wrap-anywhere whitespace-pre-wrap"
      >
        {body}
      </pre>
      <div className="mt-auto flex justify-end gap-1">
        {item.type === "theme" ? (
          <ThemeCardActions theme={item.data} />
        ) : (
          <PromptCardActions prompt={item.data} />
        )}
      </div>
    </Card>
  );
}
