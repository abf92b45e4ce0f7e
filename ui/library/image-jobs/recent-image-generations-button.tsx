/*
 * Pairs a button with a dialog that lists the image jobs, newest first. Both read the same jobs,
 * so the count on the button and the rows change together.
 */
import { History } from "lucide-react";
import { useState } from "react";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { useImageGenerationJobs } from "#ui/shared/image-generation/use-image-generation.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { ImageJobRow } from "./image-job-row.tsx";

/** Opens the list of the image jobs of all windows. It is absent while there are none. */
export function RecentImageGenerationsButton() {
  const { t } = useTranslator("home");
  const jobs = useImageGenerationJobs();
  const [isOpen, setOpen] = useState(false);
  // Jobs being cancelled do not count: with two pending and one cancelling the badge says 2. At 0
  // there is no badge.
  const pendingCount = jobs.filter(({ status }) => status === "pending").length;
  // The dialog stands outside the button's condition, so it stays open with a line of text if the
  // last job goes meanwhile. `toSorted` copies, which leaves the array from the hook in its order.
  return (
    <>
      {jobs.length > 0 && (
        <Button onClick={() => setOpen(true)}>
          <History />
          {t("library.imageJobs.recent")}
          {pendingCount > 0 && <Badge variant="ask">{pendingCount}</Badge>}
        </Button>
      )}
      <Dialog
        size="lg"
        open={isOpen}
        onOpenChange={setOpen}
        title={t("library.imageJobs.imageGeneration")}
        description={t("library.imageJobs.recentImageGenerationsFrom")}
      >
        {jobs.length === 0 ? (
          <p className="text-2">{t("library.imageJobs.noRecentImageGenerations")}</p>
        ) : (
          <ul className="divide-y rounded-2 border">
            {jobs
              .toSorted((a, b) => b.startedAt - a.startedAt)
              .map((job) => (
                <ImageJobRow key={job.id} job={job} />
              ))}
          </ul>
        )}
      </Dialog>
    </>
  );
}
