import type { ReactNode } from "react";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import type { SignIn } from "./use-sign-in.ts";

/** Starts a sign-in and, while that waits for the browser, cancels it. */
export function SignInButtons({ signIn, children }: { signIn: SignIn; children: ReactNode }) {
  const { t } = useTranslator("home");
  if (signIn.isUnavailable) return <Banner>{t("integrations.databaseSetup.relayMissing")}</Banner>;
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
