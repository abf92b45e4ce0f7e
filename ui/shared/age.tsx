import { useTime } from "#ui/base/hooks/use-now.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, type Translator, useTranslator } from "#ui/base/translations/translator.ts";

const minuteMs = 60_000;

/** How long ago something was, such as "2 hours ago". It grows while it stands on the screen. */
export function Age({ of: date }: { of: Date }) {
  const translator = useTranslator();
  return useTime((now) => ageText(date, now, translator));
}

export function ageText(
  date: Date,
  now: number,
  { t, format }: Pick<Translator, "t" | "format">,
): string {
  return now - Number(date) < minuteMs ? t("common:momentsAgo") : format.age(date, now);
}

/** Such as "5m ago", for narrow rows. */
export function shortAge(date: Date, now: number): Phrase {
  const minutes = Math.floor((now - date.getTime()) / minuteMs);
  if (minutes < 1) return phrase("common:justNow");
  if (minutes < 60) return phrase("common:shortAge.minutes", { count: minutes });
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return phrase("common:shortAge.hours", { count: hours });
  return phrase("common:shortAge.days", { count: Math.floor(hours / 24) });
}
