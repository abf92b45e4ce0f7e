import { type BackendModule, changeLanguage, use as addPlugin } from "i18next";
import { initReactI18next, useTranslation } from "react-i18next";
import { type Language, languageSchema } from "#bridge/shared/settings-record.ts";
import { en } from "./en/index.ts";
import { translations } from "./resources.ts";
import type { Namespace, Translate, Translation } from "./text-keys.ts";

const translationLoader: BackendModule = {
  type: "backend",
  callbackApi: true,
  init() {},
  read(language, namespace, callback) {
    const texts = translations[language]?.() ?? Promise.resolve({});
    texts.then(
      (all: Translation<typeof en>) => callback(null, all[namespace as Namespace] ?? {}),
      (error: Error) => callback(error, null),
    );
  },
};

void addPlugin(translationLoader)
  .use(initReactI18next)
  .init({
    resources: { en },
    partialBundledLanguages: true,
    lng: "en",
    fallbackLng: "en",
    defaultNS: "common",
    ns: ["common", "settings", "chat", "home", "errors"],
    // Views show texts as plain text, never as markup.
    interpolation: { escapeValue: false },
    initAsync: false,
    // A view keeps its texts until those of another language have arrived.
    react: { useSuspense: false },
  });

let lastChange: { language: Language; done?: Promise<unknown> } = { language: "en" };

/** Shows every text in that language from then on; a code that no window knows means English. */
export async function showLanguage(language: Language | undefined): Promise<void> {
  const known = languageSchema.catch("en").parse(language);
  // A change renders every view with a text again, even if the language stays the same.
  if (known !== lastChange.language) lastChange = { language: known, done: changeLanguage(known) };
  await lastChange.done;
}

type FirstOf<Names> = Names extends readonly [infer First extends Namespace, ...unknown[]]
  ? First
  : Extract<Names, Namespace>;

/** Looks texts up in the user's language; a view that uses it follows every change of language. */
export function useTranslator<
  const Names extends Namespace | readonly [Namespace, ...Namespace[]] = "common",
>(names?: Names): { t: Translate<FirstOf<Names>>; language: string } {
  const { t, i18n } = useTranslation(names);
  return { t: t as unknown as Translate<FirstOf<Names>>, language: i18n.language };
}
