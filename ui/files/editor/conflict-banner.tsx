/*
 * Shows a warning with two choices and keeps no state of its own: the parent mounts it while a
 * conflict lasts, and both outcomes run through its callbacks.
 */
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { besideEditor } from "../beside-editor.ts";

interface ConflictBannerProps {
  onDiscard: () => void;
  /**
   * `LoadedFileEditor` saves here without the hash of the text that the edits were based on.
   */
  onOverwrite: () => void;
}

/** Asks what to do with edits whose file has changed on the disk. */
export function ConflictBanner({ onDiscard, onOverwrite }: ConflictBannerProps) {
  const { t } = useTranslator("home");
  return (
    <Banner variant="warn" className="m-2">
      {t("preview.changedOnDisk")}
      <div {...besideEditor} className="mt-2 flex flex-wrap gap-2">
        <Button size="sm" onClick={onDiscard}>
          {t("preview.discardMyEdits")}
        </Button>
        <Button size="sm" variant="danger-line" onClick={onOverwrite}>
          {t("preview.overwriteFile")}
        </Button>
      </div>
    </Banner>
  );
}
