import { RefreshCw } from "lucide-react";
import type { ReactNode } from "react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Skeleton } from "#ui/kit/skeleton.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** Keeps the place of a label and its field. */
export function FieldPlaceholder() {
  return (
    <div className="flex flex-col gap-2">
      <Skeleton className="h-4 w-1/3" />
      <Skeleton className="h-form" />
    </div>
  );
}

export function LoadFailure({
  onRetry,
  children,
}: {
  onRetry: () => unknown;
  children: ReactNode;
}) {
  const { t } = useTranslator();
  const retry = (
    <Button size="sm" onClick={() => void onRetry()}>
      {t("retry")}
    </Button>
  );
  return (
    <Banner variant="danger" action={retry}>
      {children}
    </Banner>
  );
}

export function RefreshButton(props: { label: string; isBusy: boolean; onRefresh: () => unknown }) {
  const { label, isBusy, onRefresh } = props;
  return (
    <IconButton label={label} disabled={isBusy} aria-busy={isBusy} onClick={() => void onRefresh()}>
      {isBusy ? <Spinner /> : <RefreshCw />}
    </IconButton>
  );
}
