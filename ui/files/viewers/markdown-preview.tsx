/*
 * Renders a Markdown text under a bar with its outline, word count, reading time and a copy
 * button. Figures and headings are derived from the text and computed anew when it changes. The
 * text itself goes to the shared renderer, with two things replaced: pictures and links are first
 * resolved against the file's own place in the project. What resolves is streamed from the app or
 * handed to `onOpenFile`; the rest goes the way of web addresses.
 */
import { Check, Copy, List } from "lucide-react";
import { type ComponentProps, useMemo, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { MarkdownMedia } from "#ui/kit/markdown-media.tsx";
import { Picture } from "#ui/kit/picture.tsx";
import { useCopy } from "#ui/kit/use-copy.ts";
import { MarkdownText } from "#ui/shared/markdown-text.tsx";
import { useOpenModelLink } from "#ui/shared/composed-link.tsx";
import { showSuccess } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { markdownOutline, markdownStats, type OutlineEntry } from "./markdown-facts.ts";
import { appFileUrl, linkedPath } from "./viewed-file.ts";

interface MarkdownPreviewProps {
  appId: number;
  filePath: string;
  text: string;
  onOpenFile(path: string): void;
}

export function MarkdownPreview(props: MarkdownPreviewProps) {
  const { text } = props;
  const { t } = useTranslator("home");
  const outline = useMemo(() => markdownOutline(text), [text]);
  const { words, readTimeMin } = useMemo(() => markdownStats(text), [text]);
  // Outlives a text without headings: button and list disappear while there are none, and an open
  // list returns with the next heading.
  const [isOutlineOpen, setOutlineOpen] = useState(false);
  // An empty text never reaches `copy`, so the button does nothing for it.
  const { copied, copy } = useCopy("Failed to copy markdown:", () =>
    showSuccess(t("files.viewers.copiedMarkdownContent")),
  );
  return (
    <div className="flex h-full flex-col">
      <div className="flex h-bar shrink-0 items-center gap-3 border-b pr-2 pl-3 text-small whitespace-nowrap text-3">
        {outline.length > 0 && (
          <Button
            variant="ghost"
            size="sm"
            className="-ml-2"
            aria-pressed={isOutlineOpen}
            onClick={() => setOutlineOpen(!isOutlineOpen)}
          >
            <List />
            {t("files.viewers.outline", { count: outline.length })}
          </Button>
        )}
        <span>{t("files.viewers.wordCount", { count: words })}</span>
        <span className="truncate">{t("files.viewers.minRead", { readTimeMin })}</span>
        <IconButton
          size="sm"
          className="ml-auto"
          label={copied ? t("files.viewers.copied") : t("files.viewers.copyMarkdown")}
          onClick={() => text !== "" && copy(text)}
        >
          {copied ? <Check /> : <Copy />}
        </IconButton>
      </div>
      <div className="flex min-h-0 flex-1">
        {isOutlineOpen && outline.length > 0 && <Outline entries={outline} />}
        <div className="min-w-0 flex-1 overflow-y-auto">
          <article className="mx-auto max-w-2xl p-6">
            <TextWithFiles {...props} />
          </article>
        </div>
      </div>
    </div>
  );
}

/** What the text names by its place beside the file is found there. */
function TextWithFiles({ appId, filePath, text, onOpenFile }: MarkdownPreviewProps) {
  // `pictureOf` makes a new component type on every call. Without the memo React would take each
  // render's pictures for different ones, and mount and load them all again.
  const components = useMemo(() => ({ img: pictureOf(appId, filePath) }), [appId, filePath]);
  const file = useMemo(() => ({ appId, path: filePath }), [appId, filePath]);
  const openWebLink = useOpenModelLink(file);
  function openLink(link: string): void {
    // In "docs/März/notes.md" the link "letter.docx" becomes "docs/März/letter.docx". Null means
    // another scheme or host, or escapes that can't be decoded.
    const path = linkedPath(filePath, link);
    if (path === null) openWebLink(link);
    else onOpenFile(path);
  }
  return <MarkdownText file={file} text={text} components={components} onOpenLink={openLink} />;
}

/**
 * The renderer passes a picture only its attributes, so app and file are bound here by closure.
 */
const pictureOf = (appId: number, filePath: string) =>
  function LinkedPicture({ src, alt, title }: ComponentProps<"img">) {
    const path = linkedPath(filePath, src ?? "");
    if (path === null) return <MarkdownMedia src={src} alt={alt} title={title} />;
    const props = { src: appFileUrl({ appId, filePath: path }), alt, title };
    // Tests the resolved path, which has lost its query: "logo.svg?raw=true" counts as a drawing
    // as well.
    return /\.svg$/i.test(path) ? (
      <Picture {...props} className="h-sm" />
    ) : (
      <MarkdownMedia {...props} />
    );
  };

/**
 * Levels 3 and 4 have no entry and share the fallback in the list, the deepest indent in small
 * type.
 */
const levelLooks: Record<number, string> = { 1: "font-semibold text-1", 2: "pl-3" };

/**
 * Headings may repeat within a text, so the position serves as the key. The entries are plain text
 * and lead nowhere when clicked.
 */
function Outline({ entries }: { entries: OutlineEntry[] }) {
  const { t } = useTranslator("home");
  return (
    <aside className="w-menu max-w-2/5 shrink-0 overflow-y-auto border-r bg-sunken p-3">
      <h2 className="mb-2 text-small font-semibold text-3">{t("files.viewers.tableContents")}</h2>
      <ul className="flex flex-col gap-1 text-2">
        {entries.map(({ text, level }, index) => (
          <li key={index} className={cn("truncate", levelLooks[level] ?? "pl-6 text-small")}>
            {text}
          </li>
        ))}
      </ul>
    </aside>
  );
}
