import type { Language } from "#bridge/shared/settings-record.ts";
import type { en } from "./en/index.ts";
import type { Translation } from "./text-keys.ts";

/** Every language but English, which is always there; each is loaded when somebody chooses it. */
export const translations: Record<string, () => Promise<Translation<typeof en>>> = {
  "zh-CN": async () => (await import("./zh-CN/index.ts")).zhCn,
  "pt-BR": async () => (await import("./pt-BR/index.ts")).ptBr,
  es: async () => (await import("./es/index.ts")).es,
  ko: async () => (await import("./ko/index.ts")).ko,
};

/** The languages that a user can choose, each by its own name. */
export const displayLanguages: { value: Language; label: string }[] = [
  { value: "en", label: "English" },
  { value: "zh-CN", label: "简体中文" },
  { value: "pt-BR", label: "Português (Brasil)" },
  { value: "es", label: "Español" },
  { value: "ko", label: "한국어" },
];
