/*
 * Turns an effort level into a phrase for display: four known levels have translated names, and
 * any other is put in title case and shown without translation.
 */
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, verbatim } from "#ui/base/translations/translator.ts";
import { titleCaseWords } from "../text.ts";

const labels: Partial<Record<string, Phrase>> = {
  minimal: phrase("home:shared.effortLevels.minimal"),
  low: phrase("home:shared.effortLevels.low"),
  medium: phrase("home:shared.effortLevels.medium"),
  high: phrase("home:shared.effortLevels.high"),
};

/** A provider may name levels of its own. */
export const effortLabel = (level: string): Phrase =>
  labels[level] ?? verbatim(titleCaseWords(level));
