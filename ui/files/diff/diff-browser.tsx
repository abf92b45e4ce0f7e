import type { ReactNode } from "react";
import { cn } from "#ui/kit/cn.ts";

/** The preferred file while the list has it, else the first. */
export function pickDiffFile<File extends { path: string }>(
  files: readonly File[] | null,
  preferredPath: string | null | undefined,
): File | undefined {
  return files?.find(({ path }) => path === preferredPath) ?? files?.[0];
}

/** The file may have been chosen elsewhere, and stand far down in the list. */
const reveal = (row: HTMLElement | null) => row?.scrollIntoView({ block: "nearest" });

interface DiffBrowserProps<File> {
  files: readonly File[];
  shown: File;
  renderFile: (file: File) => ReactNode;
  onSelect: (path: string) => void;
  testIds: Record<"pane" | "file", string>;
  /** The diff of the shown file. */
  children: ReactNode;
}

/** Changed files at the left, and the diff of one at the right; in a narrow pane above each other. */
export function DiffBrowser<File extends { path: string }>({
  files,
  shown,
  renderFile,
  onSelect,
  testIds,
  children,
}: DiffBrowserProps<File>) {
  return (
    <div data-testid={testIds.pane} className="@container h-full min-h-0 flex-1">
      <div className="flex h-full flex-col @xl:flex-row">
        <div className="max-h-1/3 shrink-0 overflow-y-auto border-b p-1 @xl:max-h-none @xl:w-1/3 @xl:border-r @xl:border-b-0">
          {files.map((file) => (
            <button
              key={file.path}
              type="button"
              ref={file === shown ? reveal : null}
              aria-current={file === shown}
              data-testid={testIds.file}
              className={cn(
                "flex h-control w-full items-center gap-2 rounded-2 px-2 text-left -outline-offset-1",
                file === shown ? "index-mark bg-select" : "hover:bg-hover",
              )}
              onClick={() => onSelect(file.path)}
            >
              {renderFile(file)}
            </button>
          ))}
        </div>
        <div className="min-h-0 min-w-0 flex-1">{children}</div>
      </div>
    </div>
  );
}

/** Stands where there is no diff to show. */
export function DiffNotice({ isError = false, children }: { isError?: boolean; children: string }) {
  return (
    <p
      role="status"
      className={cn(
        "flex h-full flex-1 items-center justify-center p-4 text-center",
        isError ? "text-danger" : "text-2",
      )}
    >
      {children}
    </p>
  );
}
