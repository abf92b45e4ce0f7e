import { lazy, Suspense } from "react";
import { PreviewLoading } from "../pane-notice.tsx";
import type { FileDiff } from "./monaco-diff.tsx";

const MonacoDiff = lazy(() => import("./monaco-diff.tsx"));

/** Two texts of a file as a read-only diff in one column. It fills its container. */
export function FileDiffEditor(diff: FileDiff) {
  return (
    <div data-testid="version-diff-editor" className="size-full min-w-0">
      <Suspense fallback={<PreviewLoading />}>
        <MonacoDiff {...diff} />
      </Suspense>
    </div>
  );
}
