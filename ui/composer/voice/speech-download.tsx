/*
 * Shows the progress that the speech runtime publishes while a model is fetched, with a button
 * that ends the fetch.
 */
import { Button } from "#ui/kit/button.tsx";
import { Progress } from "#ui/kit/progress.tsx";
import { useStoreSnapshot } from "#ui/base/hooks/store-hooks.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { speechRuntime } from "./speech-runtime.ts";

/** The strip of a speech model that is fetched before its first use: hundreds of megabytes. */
export function SpeechDownload({ onCancel }: { onCancel: () => void }) {
  const { t } = useTranslator("chat");
  const download = useStoreSnapshot(speechRuntime.download);
  if (!download) return null;
  return (
    <div className="flex items-center gap-3 py-2 pr-2 pl-3">
      <Progress
        className="min-w-0 flex-1"
        value={(100 * download.loaded) / Math.max(download.total, 1)}
        label={t("speechDownload", { ...download })}
      />
      <Button
        size="sm"
        onClick={() => {
          // The caller hears of the cancel first; cancelDownload then rejects the waiting jobs and
          // sets the download to null, which removes this strip.
          onCancel();
          speechRuntime.cancelDownload();
        }}
      >
        {t("common:cancel")}
      </Button>
    </div>
  );
}
