import { useCallback, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Also for where a page inside goes by itself: that is judged by the rules of the page around it. */
const withoutNetwork = `<!doctype html>
<meta http-equiv="Content-Security-Policy" content="default-src 'unsafe-inline' 'unsafe-eval' data: blob:; form-action 'none'">
<style>body { margin: 0 } iframe { display: block; width: 100vw; height: 100vh; border: 0 }</style>`;

/**
 * Without `allow-same-origin` its scripts reach neither the window, its storage nor the host. The web they
 * reach only when the user asks for it, for this very text: a model may write into the file what it has
 * read elsewhere, also later.
 */
export function HtmlPreview({ text, title }: { text: string; title: string }) {
  const { t } = useTranslator("home");
  const [loadedText, setLoadedText] = useState<string>();
  const usesWeb = loadedText === text;
  const frame = (content: string) => <Page key={String(usesWeb)} title={title} content={content} />;
  if (usesWeb) return <div className="flex h-full flex-col">{frame(text)}</div>;
  const quoted = text.replaceAll("&", "&amp;").replaceAll('"', "&quot;");
  return (
    <div className="flex h-full flex-col">
      {wantsWeb(text) && (
        <div className="flex flex-wrap items-center gap-2 border-b px-3 py-1.5 text-small text-2">
          <span className="min-w-0 flex-1 basis-menu">{t("files.viewers.withoutWeb")}</span>
          <Button size="sm" onClick={() => setLoadedText(text)}>
            {t("files.viewers.loadFromWeb")}
          </Button>
        </div>
      )}
      {frame(`${withoutNetwork}<iframe sandbox="allow-scripts" srcdoc="${quoted}"></iframe>`)}
    </div>
  );
}

/**
 * The host's own scripts have to be first in a frame, and close its ways to the web that no rule covers. The
 * browser waits for them only where a document has an address, and not with `srcDoc`.
 */
function Page({ content, title }: { content: string; title: string }) {
  const show = useCallback(
    (frame: HTMLIFrameElement) => {
      const url = URL.createObjectURL(new Blob([content], { type: "text/html;charset=utf-8" }));
      frame.src = url;
      return () => URL.revokeObjectURL(url);
    },
    [content],
  );
  return (
    <iframe
      ref={show}
      title={title}
      sandbox="allow-scripts"
      className="block min-h-0 w-full flex-1 bg-on-picture scheme-light"
    />
  );
}

const ofWeb = [
  /\ssrc\s*=\s*["']?(?:https?:)?\/\//i,
  /\ssrcset\s*=\s*["'][^"']*\/\//i,
  /<link\s[^<>]*\/\//i,
];

/** Reads no tree: for a page whose elements never end, that takes minutes, and the window would stand still. */
function wantsWeb(text: string): boolean {
  return (
    ofWeb.some((part) => part.test(text)) ||
    Array.from(text.matchAll(/<(script|style)\b[^]*?(?:<\/\1|$)/gi)).some(([code]) =>
      // Scripts that draw name the format of their pictures like an address.
      /https?:\/\/(?!www\.w3\.org\/)/.test(code),
    )
  );
}
