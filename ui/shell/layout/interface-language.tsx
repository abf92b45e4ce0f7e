import { changeLanguage } from "i18next";
import { type ReactNode, useLayoutEffect, useMemo } from "react";
import { type Language, languageSchema } from "#bridge/shared/settings-record.ts";
import { englishTexts, KitTextsContext } from "#ui/kit/texts.ts";
import { useTranslator } from "../translations/translator.ts";

/** Shows the window in the user's language; a code that it doesn't know counts as English. */
export function useInterfaceLanguage(language: Language | undefined): void {
  const known = languageSchema.catch("en").parse(language);
  useLayoutEffect(() => void changeLanguage(known), [known]);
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
    }),
    [t],
  );
  return <KitTextsContext value={texts}>{children}</KitTextsContext>;
}
