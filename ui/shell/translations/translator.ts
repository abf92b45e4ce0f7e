import { use as addPlugin } from "i18next";
import { initReactI18next, useTranslation } from "react-i18next";
import { translationResources } from "./resources.ts";
import type { Namespace, Translate } from "./text-keys.ts";

void addPlugin(initReactI18next).init({
  resources: translationResources,
  lng: "en",
  fallbackLng: "en",
  defaultNS: "common",
  ns: ["common", "settings", "chat", "home", "errors"],
  // Views show texts as plain text, never as markup.
  interpolation: { escapeValue: false },
  initAsync: false,
});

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
