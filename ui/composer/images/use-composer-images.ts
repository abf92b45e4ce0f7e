import { useAtomValue, useStore } from "jotai";
import { atomWithStorage } from "jotai/utils";
import type { ImageGenerationJob } from "#bridge/shared/machines/image-generation.ts";
import { useImageGenerationJobs } from "#ui/shared/image-generation/use-image-generation.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";

/**
 * Jobs that the user dismissed, cancelled or retried, and images that went with a message. Stored,
 * because the jobs are the host's: another window or a reloaded one would send the images again.
 */
const dismissedImageJobIdsAtom = atomWithStorage<readonly string[]>(
  "dismissed-image-jobs",
  [],
  undefined,
  { getOnInit: true },
);

const shownStatuses = new Set(["pending", "success", "error"]);

/** The images that were asked for in the chat's composer, for the selected app. */
export function useComposerImages(chatId: number) {
  const store = useStore();
  const allJobs = useImageGenerationJobs();
  const appId = useAtomValue(selectedAppIdAtom);

  const jobsWithout = (dismissed: readonly string[]): ImageGenerationJob[] =>
    allJobs.filter(
      ({ id, chatId: origin, status, targetAppId, lateAfterCancel }) =>
        origin === chatId &&
        shownStatuses.has(status) &&
        !lateAfterCancel &&
        (appId === null || targetAppId === appId) &&
        !dismissed.includes(id),
    );

  return {
    jobs: jobsWithout(useAtomValue(dismissedImageJobIdsAtom)),
    /** The finished images that go with the next message, as of this moment. */
    unsent: () =>
      jobsWithout(store.get(dismissedImageJobIdsAtom)).flatMap(({ id, result }) =>
        result ? { jobId: id, fileName: result.fileName } : [],
      ),
    dismiss(jobIds: readonly string[]) {
      if (jobIds.length === 0) return;
      // Jobs that the host has forgotten need no mark any more.
      const isKnown = (jobId: string) => allJobs.some(({ id }) => id === jobId);
      store.set(dismissedImageJobIdsAtom, (ids) => [...ids, ...jobIds].filter(isKnown));
    },
  };
}
