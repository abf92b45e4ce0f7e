/*
 * Shows a label and an exit button, and leaves both the text and the act of leaving to the caller.
 */
import { X } from "lucide-react";
import { Button } from "#ui/kit/button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Names the version that is viewed, and leads back to the latest one. */
export function VersionViewContext({ label, onExit }: { label: string; onExit(): void }) {
  const { t } = useTranslator("home");
  return (
    <div
      data-testid="version-diff-context"
      className="flex h-control shrink-0 items-center gap-1 rounded-2 border border-accent-line bg-accent-wash px-px"
    >
      <span
        data-testid="version-diff-label"
        className="hidden pl-2 text-small font-medium @lg:block"
      >
        {label}
      </span>
      <Button
        variant="ghost"
        size="sm"
        aria-label={t("preview.exitVersionView")}
        data-testid="exit-version-view-button"
        onClick={onExit}
      >
        <X />
        {t("preview.exit")}
      </Button>
    </div>
  );
}
