/*
 * Renders a chip for each image job of a chat above the composer, in one of three forms: running,
 * failed or finished. The list comes from a shared hook that has already dropped dismissed jobs
 * and those of other chats, and every chip leaves by the same dismiss call. Cancelling and
 * retrying also go to the image generation service. When no job is left, the strip vanishes
 * together with its button for another image.
 */
import { CircleAlert, Plus, RotateCw, X } from "lucide-react";
import { type ReactNode, useState, useTransition } from "react";
import type { ImageGenerationJob } from "#bridge/shared/machines/image-generation.ts";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useImageGeneration } from "#ui/shared/image-generation/use-image-generation.ts";
import { MediaLightbox } from "#ui/shared/media/media-lightbox.tsx";
import { buildAppMediaUrl } from "#ui/shared/media/media-addresses.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { Chip, ChipList } from "../chip.tsx";
import { useComposerImages } from "./use-composer-images.ts";

/** The images that are being generated, and the finished ones that go with the next message. */
export function GeneratedImagesStrip({
  chatId,
  onGenerateImage,
}: {
  chatId: number;
  onGenerateImage: () => void;
}) {
  const { t } = useTranslator("chat");
  const { jobs, dismiss } = useComposerImages(chatId);
  if (jobs.length === 0) return null;
  return (
    <ChipList aria-label={t("composer.images.generatedImages")} className="px-3 pt-2">
      {jobs.map((job) => {
        // The component is chosen first and then rendered under a capitalised name, as JSX needs.
        // The hook lets through just pending, success and error, so the last case stands for
        // success. When a job changes status the component type changes too, and React mounts a
        // fresh chip without the old one's state.
        const JobChip =
          job.status === "pending" ? PendingChip : job.status === "error" ? FailedChip : ImageChip;
        return <JobChip key={job.id} job={job} onDismiss={() => dismiss([job.id])} />;
      })}
      <li className="flex">
        <IconButton label={t("composer.images.generateAnotherImage")} onClick={onGenerateImage}>
          <Plus />
        </IconButton>
      </li>
    </ChipList>
  );
}

interface JobChipProps {
  job: ImageGenerationJob;
  onDismiss: () => void;
}

/**
 * Cancelling does not wait for the host: the chip is dismissed in the same click, so the image
 * stays out of the strip even if the host finishes it after all.
 */
function PendingChip({ job, onDismiss }: JobChipProps) {
  const { t } = useTranslator("chat");
  const { cancel } = useImageGeneration();
  const stop = () => {
    void cancel(job.id);
    onDismiss();
  };
  return (
    <Chip className="pl-1">
      <Square className="bg-select text-accent">
        <Spinner />
      </Square>
      <span className="max-w-[120px] *:block *:truncate">
        <span title={job.prompt}>{job.prompt}</span>
        <span className="text-micro text-3">{t("composer.images.generating")}</span>
      </span>
      <CloseButton label={t("composer.images.cancelGeneration")} onClick={stop} />
    </Chip>
  );
}

/**
 * A retry starts a new job and does not revive the old one, which is why the failed chip must be
 * dismissed separately.
 */
function FailedChip({ job, onDismiss }: JobChipProps) {
  const { t } = useTranslator("chat");
  const { start } = useImageGeneration();
  const [isRetrying, startRetrying] = useTransition();
  const { prompt, themeMode, targetAppId, targetAppName, source, chatId } = job;
  // An empty error text also gets the general message, so the chip is never blank.
  const message = job.error || t("composer.images.generationFailed");
  const retry = async () => {
    // Just the fields that describe the request are copied. The id, the status and the error
    // belong to the failed attempt.
    const spec = { prompt, themeMode, targetAppId, targetAppName, source, chatId };
    // If the new job is not accepted, the failed chip stays and the user can try again.
    if (await start(spec)) onDismiss();
  };
  // The retry runs as a transition, which keeps the button disabled with a spinner until the
  // promise settles and so stops a second click from starting another job.
  return (
    <Chip className="border-danger-line pl-1">
      <Square className="bg-danger-wash text-danger">
        <CircleAlert />
      </Square>
      <span title={message} className="line-clamp-6 max-w-md text-danger">
        {message}
      </span>
      <IconButton
        size="xs"
        label={t("composer.images.retryGeneration")}
        disabled={isRetrying}
        onClick={() => startRetrying(retry)}
      >
        {isRetrying ? <Spinner /> : <RotateCw />}
      </IconButton>
      <CloseButton label={t("composer.images.dismiss")} onClick={onDismiss} />
    </Chip>
  );
}

/**
 * Dismissing a finished image takes it out of the strip and out of the next message; nothing here
 * deletes the file.
 */
function ImageChip({ job: { prompt, result }, onDismiss }: JobChipProps) {
  const { t } = useTranslator("chat");
  const [isEnlarged, setEnlarged] = useState(false);
  // Without a result there is no address, and the chip falls back to a general name with no
  // thumbnail or lightbox.
  const url = result && buildAppMediaUrl(result.appId, result.fileName);
  return (
    <Chip className="pl-1">
      {url && (
        <button type="button" className="rounded-1" onClick={() => setEnlarged(true)}>
          <img src={url} alt={prompt} className="size-12 rounded-1 object-cover" />
        </button>
      )}
      <span className="max-w-[120px] truncate">
        {result?.fileName || t("composer.images.generatedImage")}
      </span>
      <CloseButton label={t("composer.images.dismiss")} onClick={onDismiss} />
      {url && isEnlarged && (
        <MediaLightbox
          imageUrl={url}
          alt={prompt}
          mediaFile={result}
          onClose={() => setEnlarged(false)}
        />
      )}
    </Chip>
  );
}

/**
 * Has the same size as the thumbnail of a finished image, so a chip keeps its height when the job
 * ends.
 */
function Square({ className, children }: { className: string; children: ReactNode }) {
  return (
    <span className={cn("grid size-12 shrink-0 place-items-center rounded-1 icon-16", className)}>
      {children}
    </span>
  );
}

/**
 * The label goes through to the icon button, since the cross has no text of its own.
 */
function CloseButton(props: { label: string; onClick: () => void }) {
  return (
    <IconButton size="xs" {...props}>
      <X />
    </IconButton>
  );
}
