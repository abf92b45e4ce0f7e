import { Banner } from "./banner.tsx";
import { Button } from "./button.tsx";
import { useKitTexts } from "./texts.ts";

interface LoadFailureProps {
  /** Says what could not be loaded. */
  title: string;
  error: Error;
  onRetry: () => unknown;
  className?: string;
}

/** Replaces the empty state of a list that could not be loaded, which may not be empty at all. */
export function LoadFailure({ title, error, onRetry, className }: LoadFailureProps) {
  const texts = useKitTexts();
  return (
    <Banner
      variant="danger"
      title={title}
      className={className}
      action={
        <Button size="sm" onClick={() => void onRetry()}>
          {texts.retry}
        </Button>
      }
    >
      {error.message}
    </Banner>
  );
}
