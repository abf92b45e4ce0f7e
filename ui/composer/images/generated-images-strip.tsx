import { CircleAlert, Plus, RotateCw, X } from "lucide-react";
import { type ReactNode, useState, useTransition } from "react";
import type { ImageGenerationJob } from "#bridge/shared/machines/image-generation.ts";
import { cn } from "#ui/kit/cn.ts";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { useImageGeneration } from "#ui/shared/image-generation/use-image-generation.ts";
import { MediaLightbox } from "#ui/shared/media/media-lightbox.tsx";
import { buildAppMediaUrl } from "#ui/shared/media/media-addresses.ts";
import { Chip, ChipList } from "../chip.tsx";
import { useComposerImages } from "./use-composer-images.ts";

/** The images that are being generated, and the finished ones that go with the next message. */
export function GeneratedImagesStrip({ onGenerateImage }: { onGenerateImage: () => void }) {
  const { jobs, dismiss } = useComposerImages();
  if (jobs.length === 0) return null;
  return (
    <ChipList aria-label="Generated images" className="px-3 pt-2">
      {jobs.map((job) => {
        const JobChip =
          job.status === "pending" ? PendingChip : job.status === "error" ? FailedChip : ImageChip;
        return <JobChip key={job.id} job={job} onDismiss={() => dismiss([job.id])} />;
      })}
      <li className="flex">
        <IconButton label="Generate another image" onClick={onGenerateImage}>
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

function PendingChip({ job, onDismiss }: JobChipProps) {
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
        <span className="text-micro text-3">Generating...</span>
      </span>
      <CloseButton label="Cancel generation" onClick={stop} />
    </Chip>
  );
}

function FailedChip({ job, onDismiss }: JobChipProps) {
  const { start } = useImageGeneration();
  const [isRetrying, startRetrying] = useTransition();
  const { prompt, themeMode, targetAppId, targetAppName, source } = job;
  const message = job.error || "Generation failed";
  const retry = async () => {
    if (await start({ prompt, themeMode, targetAppId, targetAppName, source })) onDismiss();
  };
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
        label="Retry generation"
        disabled={isRetrying}
        onClick={() => startRetrying(retry)}
      >
        {isRetrying ? <Spinner /> : <RotateCw />}
      </IconButton>
      <CloseButton label="Dismiss" onClick={onDismiss} />
    </Chip>
  );
}

function ImageChip({ job: { prompt, result }, onDismiss }: JobChipProps) {
  const [isEnlarged, setEnlarged] = useState(false);
  const url = result && buildAppMediaUrl(result.appId, result.fileName);
  return (
    <Chip className="pl-1">
      {url && (
        <button type="button" className="rounded-1" onClick={() => setEnlarged(true)}>
          <img src={url} alt={prompt} className="size-12 rounded-1 object-cover" />
        </button>
      )}
      <span className="max-w-[120px] truncate">{result?.fileName || "Generated image"}</span>
      <CloseButton label="Dismiss" onClick={onDismiss} />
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

function Square({ className, children }: { className: string; children: ReactNode }) {
  return (
    <span className={cn("grid size-12 shrink-0 place-items-center rounded-1 icon-16", className)}>
      {children}
    </span>
  );
}

function CloseButton(props: { label: string; onClick: () => void }) {
  return (
    <IconButton size="xs" {...props}>
      <X />
    </IconButton>
  );
}
