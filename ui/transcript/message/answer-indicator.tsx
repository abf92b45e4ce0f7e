import { useAtomValue } from "jotai";
import { StreamingIndicator } from "#ui/kit/streaming-indicator.tsx";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useIsWaitingForUser } from "#ui/shared/user-input/use-user-input.ts";

/** Says that an answer is on its way. Empty while the turn waits for the user, as the question says. */
export function AnswerIndicator({ hasBegun }: { hasBegun: boolean }) {
  const isWaiting = useIsWaitingForUser(useAtomValue(selectedChatIdAtom));
  // As high as the footer that takes its place.
  const className = "h-slim";
  if (isWaiting) return <div className={className} />;
  return <StreamingIndicator variant={hasBegun ? "streaming" : "initial"} className={className} />;
}
