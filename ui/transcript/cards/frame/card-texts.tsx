import type { ReactNode } from "react";
import { withoutOutsideMarks } from "#bridge/shared/outside-text.ts";
import { ClippedText } from "#ui/kit/clipped-text.tsx";
import { cn } from "#ui/kit/cn.ts";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { revealHidden } from "#ui/shared/user-input/consent-preview.ts";
import { FilePath } from "#ui/shared/versions/commit/changed-file.tsx";

// Each of these renders nothing when its text is empty. Hidden characters get a visible sign: people
// decide by what a card shows.

export function ToolCardTitle({ className, children }: { className?: string; children?: string }) {
  if (!children) return null;
  return (
    <span title={children} className={cn("truncate font-medium", className)}>
      {revealHidden(children)}
    </span>
  );
}

/** The name of a file over its whole path. */
export function ToolCardFileTitle({ path }: { path?: string }) {
  if (!path) return null;
  return (
    <span title={path} className="flex min-w-0 flex-col">
      <span className="truncate font-medium">{revealHidden(fileNameOf(path))}</span>
      <span className="-mt-0.5 truncate text-micro text-3">{revealHidden(path)}</span>
    </span>
  );
}

/** A count or a remark beside the title. */
export function ToolCardFact({
  className,
  children,
}: {
  className?: string;
  children?: ReactNode;
}) {
  if (!children) return null;
  return (
    <span className={cn("shrink-[0.2] truncate text-small text-3", className)}>{children}</span>
  );
}

/** Holds the lines under the header, at the edge of its title. */
export function ToolCardLines({ children }: { children: ReactNode }) {
  return <div className="-mt-1 flex flex-col gap-1 pr-2 pb-2 pl-tall empty:hidden">{children}</div>;
}

export function ToolCardPathLine({ label = "", path }: { label?: string; path?: string }) {
  if (!path) return null;
  return (
    <div className="flex font-mono text-micro whitespace-pre text-3">
      {label}
      <FilePath path={revealHidden(path)} className="text-micro" />
    </div>
  );
}

interface ToolCardNoteProps {
  label?: string;
  className?: string;
  children?: string;
}

export function ToolCardNote({ label, className, children }: ToolCardNoteProps) {
  const text = revealHidden(children?.trim() ?? "");
  if (!text) return null;
  return (
    <div className={cn("text-small wrap-anywhere whitespace-pre-wrap text-2", className)}>
      {label && <span className="font-medium">{label}</span>}
      <ClippedText text={text} />
    </div>
  );
}

/** Output as it came, in a box that scrolls. */
export function ToolCardOutput({ className, children }: { className?: string; children?: string }) {
  const text = withoutOutsideMarks(children ?? "")
    .replace(/^\n/, "")
    .trimEnd();
  if (!text) return null;
  return (
    <pre
      tabIndex={0}
      className={cn(
        "max-h-sm overflow-auto rounded-2 bg-sunken px-2.5 py-2 text-code wrap-anywhere whitespace-pre-wrap -outline-offset-2",
        className,
      )}
    >
      <ClippedText text={text} />
    </pre>
  );
}

/** A part of a body under a small heading. */
export function ToolCardSection({ label, children }: { label: ReactNode; children?: ReactNode }) {
  if (!children) return null;
  return (
    <div className="flex min-w-0 flex-col gap-1">
      <div className="flex flex-wrap items-center gap-1 text-small font-medium text-3 icon-12">
        {label}
      </div>
      {children}
    </div>
  );
}
