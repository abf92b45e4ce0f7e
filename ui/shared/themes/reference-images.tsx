/*
 * Draws the upload button, the count and the thumbnails for the images that useReferenceImages
 * holds. The hook's whole result is passed in as props, so this component keeps no list of its own
 * and leaves checking, saving and deleting to the hook. Chosen files go to upload as one batch,
 * and the thumbnails follow once the hook has changed its list.
 */
import { Upload, X } from "lucide-react";
import { useRef } from "react";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { maxThemeImages, type useReferenceImages } from "./use-reference-images.ts";

/**
 * Thumbnails are keyed by their object URL, which differs for each upload even of the same file.
 * Their spoken numbers follow the position instead: when the first of three is removed, the former
 * second becomes number 1.
 */
export function ReferenceImages({
  images,
  isUploading,
  upload,
  remove,
}: ReturnType<typeof useReferenceImages>) {
  const { t } = useTranslator("home");
  // The file input is hidden, so the visible button opens the file chooser by clicking it through
  // this ref.
  const input = useRef<HTMLInputElement>(null);
  return (
    <div className="flex flex-col gap-1">
      <span className="font-medium">{t("shared.themes.referenceImages")}</span>
      <button
        type="button"
        disabled={isUploading}
        className="flex flex-col items-center rounded-2 border border-dashed border-line-field p-3 transition-colors hover:bg-hover disabled:opacity-60"
        onClick={() => input.current?.click()}
      >
        <span className="flex items-center gap-1.5 font-medium icon-14">
          {isUploading ? <Spinner /> : <Upload />}
          {isUploading ? t("common:uploading") : t("shared.themes.clickUploadImages")}
        </span>
        <span className="text-small text-2">{t("shared.themes.uploadUiScreenshotsInspire")}</span>
      </button>
      <input
        ref={input}
        type="file"
        hidden
        multiple
        accept="image/*"
        data-testid="theme-image-input"
        onChange={({ currentTarget }) => {
          // The files are copied into an array before the input is reset, as the reset empties the
          // input's own list. A missing list counts as no files.
          void upload([...(currentTarget.files ?? [])]);
          // Without the reset, choosing the same file again, for example after removing it, would
          // not fire a change event.
          currentTarget.value = "";
        }}
      />
      <span className="text-small text-3">
        {t("shared.themes.images", { chosen: images.length, max: maxThemeImages })}
        {images.length === maxThemeImages && (
          <span className="text-danger"> {t("shared.themes.maximumReached")}</span>
        )}
      </span>
      <ul className="flex gap-2 empty:hidden">
        {images.map((image, index) => (
          <li key={image.preview} className="group relative">
            <img
              src={image.preview}
              alt={t("shared.themes.upload", { number: index + 1 })}
              className="size-[64px] rounded-2 border object-cover"
            />
            <IconButton
              size="xs"
              variant="ink"
              label={t("shared.themes.removeUpload", { number: index + 1 })}
              className="absolute top-0.5 right-0.5 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
              onClick={() => void remove(image)}
            >
              <X />
            </IconButton>
          </li>
        ))}
      </ul>
    </div>
  );
}
