import { changeLanguage } from "i18next";
import { type ReactNode, useLayoutEffect, useMemo } from "react";
import { useTranslation } from "react-i18next";
import { type Language, languageSchema } from "#bridge/shared/settings-record.ts";
import { englishTexts, KitTextsContext } from "#ui/kit/texts.ts";

/** Shows the window in the user's language; a code that it doesn't know counts as English. */
export function useInterfaceLanguage(language: Language | undefined): void {
  const known = languageSchema.catch("en").parse(language);
  useLayoutEffect(() => void changeLanguage(known), [known]);
}

/** Gives the controls their few words in the user's language. */
export function TranslatedKit({ children }: { children: ReactNode }) {
  const { t } = useTranslation("common");
  const texts = useMemo(
    () => ({
      ...englishTexts,
      cancel: t("cancel", englishTexts.cancel),
      close: t("close", englishTexts.close),
      confirm: t("confirm", englishTexts.confirm),
      delete: t("delete", englishTexts.delete),
      deleting: t("deleting", englishTexts.deleting),
    }),
    [t],
  );
  return <KitTextsContext value={texts}>{children}</KitTextsContext>;
}
