import { History } from "lucide-react";
import { useState } from "react";
import { Badge } from "#ui/kit/badge.tsx";
import { Button } from "#ui/kit/button.tsx";
import { Dialog } from "#ui/kit/dialog.tsx";
import { useImageGenerationJobs } from "#ui/shared/image-generation/use-image-generation.ts";
import { ImageJobRow } from "./image-job-row.tsx";

/** Opens the list of the image jobs of all windows. It is absent while there are none. */
export function RecentImageGenerationsButton() {
  const jobs = useImageGenerationJobs();
  const [isOpen, setOpen] = useState(false);
  const pendingCount = jobs.filter(({ status }) => status === "pending").length;
  return (
    <>
      {jobs.length > 0 && (
        <Button onClick={() => setOpen(true)}>
          <History />
          Recent
          {pendingCount > 0 && <Badge variant="ask">{pendingCount}</Badge>}
        </Button>
      )}
      <Dialog
        size="lg"
        open={isOpen}
        onOpenChange={setOpen}
        title="Image Generation"
        description="Recent image generations from the last 30 minutes."
      >
        {jobs.length === 0 ? (
          <p className="text-2">No recent image generations.</p>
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
