import { type ReactNode, useLayoutEffect, useMemo } from "react";
import type { Language } from "#bridge/shared/settings-record.ts";
import { englishTexts, KitTextsContext } from "#ui/kit/texts.ts";
import { showLanguage, useTranslator } from "#ui/base/translations/translator.ts";

/** Keeps the window in the user's language. */
export function useInterfaceLanguage(language: Language | undefined): void {
  useLayoutEffect(() => {
    document.documentElement.lang = language ?? "en";
    void showLanguage(language);
  }, [language]);
}

/** Gives the controls their few words in the user's language. */
export function TranslatedKit({ children }: { children: ReactNode }) {
  const { t } = useTranslator();
  const texts = useMemo(
    () => ({
      ...englishTexts,
      cancel: t("cancel"),
      close: t("close"),
      confirm: t("confirm"),
      delete: t("delete"),
      deleting: t("deleting"),
      retry: t("retry"),
      showMore: t("showMore"),
    }),
    [t],
  );
  return <KitTextsContext value={texts}>{children}</KitTextsContext>;
}
