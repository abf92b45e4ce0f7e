import { Check, Copy } from "lucide-react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { useCopy } from "#ui/kit/use-copy.ts";

export function CopySessionIdButton({ text }: { text: string }) {
  const { copied, copy } = useCopy();
  return (
    <IconButton size="sm" label="Copy session ID" onClick={() => copy(text)}>
      {copied ? <Check className="text-ok" /> : <Copy />}
    </IconButton>
  );
}
