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
export const displayLanguages: { code: Language; label: string }[] = [
  { code: "en", label: "English" },
  { code: "zh-CN", label: "简体中文" },
  { code: "pt-BR", label: "Português (Brasil)" },
  { code: "es", label: "Español" },
  { code: "ko", label: "한국어" },
];
