import { useState } from "react";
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
  const frame = (content: string) => (
    <iframe
      key={String(usesWeb)}
      title={title}
      sandbox="allow-scripts"
      srcDoc={content}
      className="block min-h-0 w-full flex-1 bg-on-picture scheme-light"
    />
  );
  if (usesWeb) return <div className="flex h-full flex-col">{frame(text)}</div>;
  const quoted = text.replaceAll("&", "&amp;").replaceAll('"', "&quot;");
  return (
    <div className="flex h-full flex-col">
      {wantsWeb(text) && (
        <div className="flex flex-wrap items-center gap-2 border-b px-3 py-1.5 text-small text-2">
          <span className="min-w-0 flex-1 basis-48">{t("files.viewers.withoutWeb")}</span>
          <Button size="sm" onClick={() => setLoadedText(text)}>
            {t("files.viewers.loadFromWeb")}
          </Button>
        </div>
      )}
      {frame(`${withoutNetwork}<iframe sandbox="allow-scripts" srcdoc="${quoted}"></iframe>`)}
    </div>
  );
}

function wantsWeb(text: string): boolean {
  const page = new DOMParser().parseFromString(text, "text/html");
  const parts = ["[src^=http]", "[src^='//']", "[srcset*='//']", "link[href*='//']"];
  return (
    page.querySelector(parts.join()) !== null ||
    Array.from(page.querySelectorAll("script, style")).some(({ textContent }) =>
      // Scripts that draw name the format of their pictures like an address.
      /https?:\/\/(?!www\.w3\.org\/)/.test(textContent),
    )
  );
}
