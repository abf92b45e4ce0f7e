import { useNow } from "#ui/base/hooks/use-now.ts";
import { type Translator, useTranslator } from "#ui/base/translations/translator.ts";

const minuteMs = 60_000;

/** How long ago something was, such as "2 hours ago". It grows while it stands on the screen. */
export function Age({ of: date }: { of: Date }) {
  return ageText(date, useNow(), useTranslator());
}

export function ageText(
  date: Date,
  now: number,
  { t, format }: Pick<Translator, "t" | "format">,
): string {
  return now - Number(date) < minuteMs ? t("common:momentsAgo") : format.age(date, now);
}
