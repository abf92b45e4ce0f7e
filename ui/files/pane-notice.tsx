/*
 * Draws the centred message that takes the place of a pane's content. The loading and error
 * variants only choose an icon, a colour and a button, then leave the layout to the shared notice.
 */
import { CircleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

interface PaneNoticeProps {
  icon?: ReactNode;
  actions?: ReactNode;
  className?: string;
  children?: ReactNode;
}

/** Fills a pane that has nothing else to show. */
export function PaneNotice({ icon, actions, className, children }: PaneNoticeProps) {
  // `className` comes last in `cn`, so a caller can add to the layout, as the error does with its
  // colour.
  return (
    <div
      className={cn(
        "flex h-full flex-col items-center justify-center gap-2 p-4 text-center text-2 icon-20",
        className,
      )}
    >
      {icon}
      <div className="max-w-lg text-balance wrap-anywhere">{children}</div>
      {actions && <div className="mt-1 flex flex-wrap justify-center gap-2">{actions}</div>}
    </div>
  );
}

export function PreviewLoading({ label }: { label?: string }) {
  return <PaneNotice icon={<Spinner />}>{label}</PaneNotice>;
}

/**
 * Without `onRetry` the actions are undefined, so neither the button nor the row around it is
 * drawn.
 */
export function PreviewError({ message, onRetry }: { message: string; onRetry?: () => void }) {
  const { t } = useTranslator("home");
  return (
    <PaneNotice
      className="text-danger"
      icon={<CircleAlert />}
      actions={
        onRetry && (
          <Button size="sm" onClick={onRetry}>
            {t("common:retry")}
          </Button>
        )
      }
    >
      {message}
    </PaneNotice>
  );
}
