/*
 * Maps the status of an image job to what its details show: a dashed placeholder while there is no
 * image, a red box for a failure, or the image itself, which a press enlarges. An image that does
 * not load ends as a placeholder too.
 */
import { CircleX, Image } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { ImageGenerationJob } from "#bridge/shared/machines/image-generation.ts";
import { Spinner } from "#ui/kit/spinner.tsx";
import { MediaLightbox } from "#ui/shared/media/media-lightbox.tsx";
import { buildAppMediaUrl } from "#ui/shared/media/media-addresses.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";

/** The image of a job, or why there is none. */
export function ImageJobMedia({ job }: { job: ImageGenerationJob }) {
  const { t } = useTranslator("home");
  const { status, result, error, prompt } = job;
  // There is no default, so a status without a case here would show nothing.
  switch (status) {
    case "pending":
      return <Placeholder icon={<Spinner />}>{t("library.imageJobs.generating")}</Placeholder>;
    case "cancelling":
      return <Placeholder icon={<Spinner />}>{t("library.imageJobs.cancelling")}</Placeholder>;
    case "cancelled":
      return (
        <Placeholder icon={<CircleX />}>{t("library.imageJobs.generationCancelled")}</Placeholder>
      );
    // An empty or absent `error` falls back to a general sentence.
    case "error":
      return (
        <p className="rounded-2 border border-danger-line bg-danger-wash px-2.5 py-2 wrap-anywhere">
          {error || t("library.imageJobs.imageGenerationFailed")}
        </p>
      );
    // A job that succeeded but carries no result shows nothing.
    case "success":
      return (
        result && (
          <GeneratedImage url={buildAppMediaUrl(result.appId, result.fileName)} prompt={prompt} />
        )
      );
  }
}

/**
 * Both flags last only while this is mounted. Closing the row unmounts it, so opening the row
 * again tries the image anew.
 */
function GeneratedImage({ url, prompt }: { url: string; prompt: string }) {
  const { t } = useTranslator("home");
  const [isEnlarged, setEnlarged] = useState(false);
  const [hasFailed, setFailed] = useState(false);
  // Shared by the small image and the lightbox: a failure in either replaces both with the
  // placeholder.
  const onError = () => setFailed(true);
  // Stands after the hooks, which must run in the same order on each render. The icon has a label
  // because no text goes with it.
  if (hasFailed)
    return <Placeholder icon={<Image aria-label={t("library.imageJobs.imageNotAvailable")} />} />;
  return (
    <>
      <button type="button" className="self-start rounded-2" onClick={() => setEnlarged(true)}>
        <img
          src={url}
          alt={t("library.imageJobs.generatedImage")}
          className="max-h-sm rounded-2 border"
          onError={onError}
        />
      </button>
      {isEnlarged && (
        <MediaLightbox
          imageUrl={url}
          alt={prompt}
          onError={onError}
          onClose={() => setEnlarged(false)}
        />
      )}
    </>
  );
}

function Placeholder({ icon, children }: { icon: ReactNode; children?: ReactNode }) {
  return (
    <div className="flex h-thumb-md items-center justify-center gap-2 rounded-2 border border-dashed border-line-2 text-2">
      {icon}
      {children}
    </div>
  );
}
