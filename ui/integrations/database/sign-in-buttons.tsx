/*
 * Renders the controls for a sign-in whose state lives in useSignIn, so it just reads the flags
 * and calls start and cancel. A missing relay replaces the buttons with a note.
 */
import type { ReactNode } from "react";
import { Button } from "#ui/kit/button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { SignIn } from "./use-sign-in.ts";

/** Starts a sign-in and, while that waits for the browser, cancels it. */
export function SignInButtons({ signIn, children }: { signIn: SignIn; children: ReactNode }) {
  const { t } = useTranslator("home");
  if (signIn.isUnavailable)
    return <p className="text-small text-2">{t("integrations.databaseSetup.relayMissing")}</p>;
  // While active, the first button swaps children for the progress text and the cancel button
  // appears.
  return (
    <div className="flex flex-wrap items-center gap-2">
      <Button busy={signIn.isActive} disabled={!signIn.canStart} onClick={signIn.start}>
        {signIn.isActive ? t("integrations.neon.completingSignIn") : children}
      </Button>
      {signIn.isActive && (
        <Button variant="ghost" onClick={signIn.cancel}>
          {t(`integrations.${signIn.provider}.cancelSignIn`)}
        </Button>
      )}
    </div>
  );
}
