/*
 * Offers a button that copies an error message. The `copied` flag from `useCopy` switches tooltip,
 * colour, icon and label together, so they agree on whether the copy was made.
 */
import { Check, Copy } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Tooltip } from "#ui/kit/tooltip.tsx";
import { useCopy } from "#ui/kit/use-copy.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

export function CopyErrorButton({ errorMessage }: { errorMessage: string }) {
  // Keys without a prefix are looked up in `home`; the tooltip's `common:` prefix reaches into
  // another namespace.
  const { t } = useTranslator("home");
  const { copied, copy } = useCopy("Failed to copy error message:");
  return (
    <Tooltip text={copied ? t("common:copied") : t("shared.copyErrorMessage")}>
      <Button
        variant="ghost"
        size="sm"
        className={cn(copied && "text-ok hover:text-ok")}
        onClick={(event) => {
          // A card around the button would open or close.
          event.stopPropagation();
          copy(errorMessage);
        }}
      >
        {copied ? <Check /> : <Copy />}
        {copied ? t("shared.copied") : t("shared.copy")}
      </Button>
    </Tooltip>
  );
}
