/*
 * Starts i18next in English with no texts yet, adding the React plugin before init runs.
 */
import { init, use as addPlugin } from "i18next";
import { initReactI18next } from "react-i18next";

addPlugin(initReactI18next);
void init({
  resources: { en: {} },
  lng: "en",
  fallbackLng: "en",
  defaultNS: "common",
  ns: ["common", "settings", "chat", "home", "errors"],
  interpolation: { escapeValue: false },
});
