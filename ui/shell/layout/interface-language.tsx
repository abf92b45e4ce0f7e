/*
 * Brings the user's language to the document and the translator, and to the controls that read
 * their texts from `KitTextsContext`. The hook sets the language; the component looks up the texts
 * and provides them to what it encloses.
 */
import { type ReactNode, useLayoutEffect, useMemo } from "react";
import type { Language } from "#bridge/shared/settings-record.ts";
import { type KitTexts, KitTextsContext } from "#ui/kit/texts.ts";
import { showLanguage, useTranslator } from "#ui/base/translations/translator.ts";

/** Keeps the window in the user's language. */
export function useInterfaceLanguage(language: Language | undefined): void {
  // Runs before the browser paints, so `lang` fits from the first picture. With no language given,
  // the document says "en" and the translator receives undefined.
  useLayoutEffect(() => {
    document.documentElement.lang = language ?? "en";
    void showLanguage(language);
  }, [language]);
}

/** Gives the controls their few words in the user's language. */
export function TranslatedKit({ children }: { children: ReactNode }) {
  const { t } = useTranslator();
  // The same object is kept until `t` changes; a new one on each render would make every reader of
  // the context render again.
  const texts = useMemo(
    (): KitTexts => ({
      answering: t("kit.answering"),
      cancel: t("cancel"),
      clear: t("kit.clear"),
      close: t("close"),
      confirm: t("confirm"),
      copied: t("kit.copied"),
      copy: t("kit.copy"),
      delete: t("delete"),
      deleting: t("deleting"),
      done: t("kit.done"),
      menu: t("kit.menu"),
      notifications: t("kit.notifications"),
      options: t("kit.options"),
      recommended: t("recommended"),
      resizePanels: t("kit.resizePanels"),
      retry: t("retry"),
      showMore: t("showMore"),
      thinkingWords: t("kit.thinkingWords"),
      tooltip: t("kit.tooltip"),
      workingWords: t("kit.workingWords"),
      // Functions, because the host or the item is known only to the control that shows the text.
      loadPicture: (host: string) => t("kit.loadPicture", { host }),
      loadVideo: (host: string) => t("kit.loadVideo", { host }),
      // "App" goes into this text as "app", while the title and the confirmation below get their
      // values unchanged.
      deleteItem: (itemType: string) => t("kit.deleteItem", { itemType: itemType.toLowerCase() }),
      deleteItemTitle: (itemType: string) => t("home:deleteItemTitle", { itemType }),
      deleteItemConfirmation: (itemName: string) => t("home:deleteItemConfirmation", { itemName }),
    }),
    [t],
  );
  return <KitTextsContext value={texts}>{children}</KitTextsContext>;
}
