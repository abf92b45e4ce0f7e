import type { Language } from "#bridge/shared/settings-record.ts";
import { en } from "./en/index.ts";
import { es } from "./es/index.ts";
import { ko } from "./ko/index.ts";
import { ptBr } from "./pt-BR/index.ts";
import { zhCn } from "./zh-CN/index.ts";

export const translationResources = { en, "zh-CN": zhCn, "pt-BR": ptBr, es, ko };

/** The languages that a user can choose, each by its own name. */
export const displayLanguages: { code: Language; label: string }[] = [
  { code: "en", label: "English" },
  { code: "zh-CN", label: "简体中文" },
  { code: "pt-BR", label: "Português (Brasil)" },
  { code: "es", label: "Español" },
  { code: "ko", label: "한국어" },
];
