import { Check, Copy } from "lucide-react";
import { useEffect, useState } from "react";
import { IconButton } from "#ui/kit/icon-button.tsx";

const copiedForMs = 2000;

export function CopySessionIdButton({ text }: { text: string }) {
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return undefined;
    const timer = setTimeout(() => setCopied(false), copiedForMs);
    return () => clearTimeout(timer);
  }, [isCopied]);

  const copy = () =>
    navigator.clipboard.writeText(text).then(
      () => setCopied(true),
      (error: unknown) => console.error("Failed to copy:", error),
    );
  return (
    <IconButton size="sm" label="Copy session ID" onClick={() => void copy()}>
      {isCopied ? <Check className="text-ok" /> : <Copy />}
    </IconButton>
  );
}
