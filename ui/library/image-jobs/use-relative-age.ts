import { useEffect, useState } from "react";
import { useTranslator } from "#ui/base/translations/translator.ts";

const refreshMs = 30_000;

/** In minutes only: the host keeps a job for half an hour. */
export function useRelativeAge(timestamp: number): string {
  const { t } = useTranslator("home");
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), refreshMs);
    return () => clearInterval(timer);
  }, []);
  const minutes = Math.floor((now - timestamp) / 60_000);
  return minutes < 1
    ? t("library.imageJobs.justNow")
    : t("library.imageJobs.minutesAgo", { minutes });
}
