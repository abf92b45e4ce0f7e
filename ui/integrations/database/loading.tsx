/*
 * Supplies the loading, failure and refresh pieces for panels that show a provider's data. They
 * hold no state of their own: callers pass in the error, the busy flag and the callbacks.
 * ProviderFailure chooses between a retry through LoadFailure and a new sign-in through
 * SignInButtons, depending on the kind of error.
 */
import { RefreshCw } from "lucide-react";
import type { ReactNode } from "react";
import { ErrorKind, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Skeleton } from "#ui/kit/skeleton.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { SignInButtons } from "./sign-in-buttons.tsx";
import type { SignIn } from "./use-sign-in.ts";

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

/** Where the provider refuses the account, only a new sign-in helps. */
export function ProviderFailure({
  error,
  signIn,
  onRetry,
  children,
}: {
  error: Error;
  signIn: SignIn;
  onRetry: () => unknown;
  children: ReactNode;
}) {
  const { t } = useTranslator("home");
  // A plain Error has no kind to go by, so it gets the retry banner with children. An Auth error
  // shows its own message instead and leaves children and onRetry unused.
  if (!isVelkrinStudioError(error) || error.kind !== ErrorKind.Auth)
    return <LoadFailure onRetry={onRetry}>{children}</LoadFailure>;
  return (
    <Banner variant="danger">
      <p className="mb-2">{error.message}</p>
      <SignInButtons signIn={signIn}>{t("integrations.databaseSetup.signInAgain")}</SignInButtons>
    </Banner>
  );
}

export function RefreshButton(props: { label: string; isBusy: boolean; onRefresh: () => unknown }) {
  const { label, isBusy, onRefresh } = props;
  // The button is disabled for as long as isBusy holds, so clicks can't pile up refreshes.
  return (
    <IconButton label={label} disabled={isBusy} aria-busy={isBusy} onClick={() => void onRefresh()}>
      {isBusy ? <Spinner /> : <RefreshCw />}
    </IconButton>
  );
}
