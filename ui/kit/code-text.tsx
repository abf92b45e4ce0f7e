import { useEffect, useState } from "react";
import type { CodeToken } from "./code-highlighter.ts";

const highlightDelay = 150;

/** Lines of code, plain at first and coloured once the highlighter has read them. */
export function useCodeLines(code: string, language?: string): CodeToken[][] {
  const [colored, setColored] = useState<{ code: string; lines: CodeToken[][] }>();

  useEffect(() => {
    if (!language || !code) return undefined;
    let current = true;
    const highlight = async () => {
      const { highlightCode } = await import("./code-highlighter.ts");
      const lines = await highlightCode(code, language);
      if (current && lines) setColored({ code, lines });
    };
    // Code that streams in is read again only when it rests.
    const timer = setTimeout(() => void highlight(), highlightDelay);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [code, language]);

  const plain = code.split("\n").map((line) => [{ content: line }]);
  if (!colored) return plain;
  // While more streams in, the lines that stayed the same keep their colours.
  const known = colored.code.split("\n");
  return plain.map((line, at) => (line[0]?.content === known[at] && colored.lines[at]) || line);
}

export function CodeText({ code, language }: { code: string; language?: string }) {
  return useCodeLines(code, language).map((line, at) => (
    <span key={at}>
      {at > 0 && "\n"}
      <CodeLine tokens={line} />
    </span>
  ));
}

export function CodeLine({ tokens }: { tokens: CodeToken[] }) {
  return tokens.map((token, at) => (
    <span key={at} style={token.color ? { color: token.color } : undefined}>
      {token.content}
    </span>
  ));
}
