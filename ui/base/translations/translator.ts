import catalog, { type BackendModule, changeLanguage, getFixedT, use as addPlugin } from "i18next";
import { useSyncExternalStore } from "react";
import {
  type Language,
  languageSchema,
  type TextInAllLanguages,
} from "#bridge/shared/settings-record.ts";
import { en } from "./en/index.ts";
import { type Formats, formatsOf } from "./formats.ts";
import { translations } from "./resources.ts";
import type {
  ChoosePhrase,
  Namespace,
  Phrase,
  PhraseValues,
  Translate,
  Translation,
} from "./text-keys.ts";

const translationLoader: BackendModule = {
  type: "backend",
  callbackApi: true,
  init() {},
  read(language, namespace, callback) {
    const texts: Promise<Partial<Translation<typeof en>>> =
      translations[language]?.() ?? Promise.resolve({});
    texts.then(
      (all) => callback(null, all[namespace as Namespace] ?? {}),
      (error: Error) => callback(error, null),
    );
  },
};

void addPlugin(translationLoader).init({
  resources: { en },
  partialBundledLanguages: true,
  lng: "en",
  fallbackLng: "en",
  defaultNS: "common",
  ns: ["common", "settings", "chat", "home"],
  // Views show texts as plain text, never as markup.
  interpolation: { escapeValue: false },
  initAsync: false,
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

export interface Translator<Own extends Namespace = "common"> {
  t: Translate<Own>;
  /** Writes numbers, dates and ages as the shown language does. */
  format: Formats;
  language: string;
}

/** The translators of the shown language, by their namespaces. */
let translators = new Map<string, Translator>();
const views = new Set<() => void>();

// Views keep their texts until those of the other language have arrived.
catalog.on("languageChanged", () => {
  translators = new Map();
  for (const renderAgain of views) renderAgain();
});

/** Texts with values have no end: ages, counts, names. */
const mostFound = 5_000;

function translatorFor(names: string | readonly string[]): Translator {
  const known = translators.get(String(names));
  if (known) return known;
  const lookUp = getFixedT(null, names);
  // Each lookup costs more than the view that shows the text.
  const found = new Map<string, string>();
  const find = (key: string, lookUpOnce: () => string): string => {
    const shown = found.get(key) ?? lookUpOnce();
    if (found.size > mostFound) found.clear();
    found.set(key, shown);
    return shown;
  };
  function translate(text: string | Phrase, values?: string | PhraseValues): string {
    if (typeof text === "object") return ownText(text) ?? translate(text.key, text.values);
    if (typeof values === "string") return lookUp(text, values);
    if (!values) return find(text, () => lookUp(text));
    const shown = Object.entries(values).map(([name, value]) => [
      name,
      typeof value === "object" ? translate(value) : value,
    ]);
    return find(JSON.stringify([text, shown]), () =>
      lookUp(text, Object.fromEntries(shown) as Record<string, string | number>),
    );
  }
  const { language } = catalog;
  const translator = { t: translate as Translate, format: formatsOf(language), language };
  translators.set(String(names), translator);
  return translator;
}

function ownText({ text }: Phrase): string | undefined {
  if (typeof text !== "object") return text;
  return text[catalog.language as keyof TextInAllLanguages] ?? text.en;
}

class StoredPhrase implements Phrase {
  declare readonly key: string;

  constructor(content: Omit<Phrase, "toString">) {
    Object.assign(this, content);
  }

  toString(): string {
    return translatorFor("common").t(this);
  }
}

/**
 * Chooses a text outside of views: in tables, plain functions and listeners. Views show it with
 * `t`; toasts take it as it is; an error's message takes it as a string.
 */
export const phrase: ChoosePhrase = (key, ...[values]) => new StoredPhrase({ key, values });

/** A name, or the message of an error, among phrases. */
export const verbatim = (text: string): Phrase => new StoredPhrase({ key: "", text });

/** A text that stands with its translations beside what it describes, in place of the catalog. */
export const inAllLanguages = (text: TextInAllLanguages): Phrase =>
  new StoredPhrase({ key: "", text });

function follow(renderAgain: () => void): () => void {
  views.add(renderAgain);
  return () => void views.delete(renderAgain);
}

/** Looks texts up in the user's language; a view that uses it follows every change of language. */
export function useTranslator<
  const Names extends Namespace | readonly [Namespace, ...Namespace[]] = "common",
>(names?: Names): Translator<FirstOf<Names>> {
  const translator = useSyncExternalStore(follow, () => translatorFor(names ?? "common"));
  return translator as unknown as Translator<FirstOf<Names>>;
}
