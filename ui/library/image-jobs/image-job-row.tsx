/*
 * Shows one image job as a list item: a button with status, shortened prompt and age, which
 * unfolds the details below it. Both parts take their label from `statusLooks`, so they name a
 * status alike. The row keeps only whether it is open; the job comes from the parent, and
 * cancelling goes through `useImageGeneration`.
 */
import { CircleAlert, CircleCheck, CircleX } from "lucide-react";
import { useState } from "react";
import type { ImageGenerationJob } from "#bridge/shared/machines/image-generation.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Chevron } from "#ui/kit/chevron.tsx";
import { Spinner } from "#ui/kit/spinner.tsx";
import { imageStyles } from "#ui/shared/image-generation/image-styles.tsx";
import { useImageGeneration } from "#ui/shared/image-generation/use-image-generation.ts";
import { truncateAtWord } from "#ui/shared/text.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { ImageJobMedia } from "./image-job-media.tsx";
import { useRelativeAge } from "./use-relative-age.ts";

/**
 * Limits the title in the row only; the details show the whole prompt.
 */
const maxTitleLength = 60;

/**
 * Needs an entry for each job status, as the row and the details read from it unchecked. The
 * labels are keys, translated by `t` at render, and `as const` keeps the badge names as literals
 * instead of plain strings.
 */
const statusLooks = {
  pending: {
    label: phrase("home:library.imageJobs.generating2"),
    badge: "ask",
    icon: <Spinner className="text-accent" />,
  },
  cancelling: {
    label: phrase("home:library.imageJobs.cancelling2"),
    badge: "plain",
    icon: <Spinner className="text-3" />,
  },
  success: {
    label: phrase("home:library.imageJobs.completed"),
    badge: "ok",
    icon: <CircleCheck className="text-ok" />,
  },
  error: {
    label: phrase("home:library.imageJobs.failed"),
    badge: "danger",
    icon: <CircleAlert className="text-danger" />,
  },
  cancelled: {
    label: phrase("home:library.imageJobs.cancelled"),
    badge: "plain",
    icon: <CircleX className="text-3" />,
  },
} as const;

export function ImageJobRow({ job }: { job: ImageGenerationJob }) {
  // No namespace is needed here, as the labels bring their own "home:" prefix.
  const { t } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  // Counts whole minutes: a job begun 50 seconds ago is "just now", one begun 150 seconds ago
  // gives 2. The row renders again every 30 seconds to keep this current.
  const age = useRelativeAge(job.startedAt);
  const { prompt, status } = job;
  return (
    <li>
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex h-bar w-full items-center gap-2 px-3 text-left -outline-offset-2 hover:bg-hover"
        onClick={() => setOpen(!isOpen)}
      >
        <span
          role="img"
          aria-label={t(statusLooks[status].label)}
          className="grid size-4 shrink-0 place-items-center"
        >
          {statusLooks[status].icon}
        </span>
        <span className="min-w-0 flex-1 truncate font-medium">
          {truncateAtWord(prompt, maxTitleLength)}
        </span>
        <span className="text-micro text-3">{age}</span>
        <Chevron open={isOpen} />
      </button>
      {isOpen && <ImageJobDetails job={job} />}
    </li>
  );
}

/**
 * Mounted only while the row is open. Cancel is offered for a pending job alone, so it goes away
 * once the status turns to cancelling.
 */
function ImageJobDetails({ job }: { job: ImageGenerationJob }) {
  const { t } = useTranslator("home");
  const { cancel } = useImageGeneration();
  const { label, badge } = statusLooks[job.status];
  // A `themeMode` that matches no known style is shown as it is, in place of a translated label.
  const style = imageStyles.find(({ value }) => value === job.themeMode);
  return (
    <div className="flex flex-col gap-3 px-3 pt-1 pb-3">
      <div>
        <h3 className="text-small font-medium text-2">{t("library.imageJobs.prompt")}</h3>
        <p className="wrap-anywhere whitespace-pre-wrap">{job.prompt}</p>
      </div>
      <ImageJobMedia job={job} />
      <div className="flex items-center gap-2">
        <Badge variant={badge}>{t(label)}</Badge>
        <Badge variant="line">{style ? t(style.label) : job.themeMode}</Badge>
        <span className="min-w-0 flex-1 truncate text-small text-2">{job.targetAppName}</span>
        {job.status === "pending" && (
          <Button size="sm" onClick={() => void cancel(job.id)}>
            {t("common:cancel")}
          </Button>
        )}
      </div>
    </div>
  );
}
