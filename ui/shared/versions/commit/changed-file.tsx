/*
 * Shows the uncommitted files of an app as a scrolling list of buttons, each with an icon, a path,
 * line counts and a status badge. `ChangedFilesList` builds a row for a file by handing it to
 * `ChangedFile`, which in turn lets `FilePath` draw the path. Both row components look up the
 * file's status in the `statuses` table. No state is kept here: a click passes the file's path to
 * the caller.
 */
import { FileMinus, FilePen, FilePlus, FileSymlink } from "lucide-react";
import type { UncommittedFile } from "#bridge/contracts/git.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { revealTurned } from "#ui/shared/user-input/consent-preview.ts";
import { cn } from "#ui/kit/cn.ts";
import { LazyStack } from "#ui/kit/lazy-mount.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";

/**
 * Keyed by the file's `status`, so a new status needs an entry here before a file can carry it:
 * both lookups read a property of the entry at once. `as const` keeps `badge` a literal such as
 * "ok" instead of a plain string.
 */
const statuses = {
  added: {
    label: phrase("home:shared.versions.added"),
    badge: "ok",
    icon: <FilePlus className="text-ok" />,
  },
  modified: {
    label: phrase("chat:modified"),
    badge: "warn",
    icon: <FilePen className="text-warn" />,
  },
  deleted: {
    label: phrase("home:shared.versions.deleted"),
    badge: "danger",
    icon: <FileMinus className="text-danger" />,
  },
  renamed: {
    label: phrase("chat:renamed"),
    badge: "ask",
    icon: <FileSymlink className="text-accent" />,
  },
} as const;

/** A path that is too long loses its beginning, so that the file's name stays. */
export function FilePath({ path, className }: { path: string; className?: string }) {
  // Right-to-left direction makes the ellipsis cut the left end. The inner `bdi` keeps the path
  // itself left-to-right; without it, leading punctuation such as the dot of `.env` could move to
  // the other end.
  return (
    <span
      dir="rtl"
      title={path}
      className={cn("flex-1 truncate text-left font-mono text-code", className)}
    >
      <bdi dir="ltr">{revealTurned(path)}</bdi>
    </span>
  );
}

/** An uncommitted file as one line: its status, its path and the lines that changed. */
export function ChangedFile({ file }: { file: UncommittedFile }) {
  const { path, status, additions, deletions } = file;
  // The comparison with 0 yields false, which React leaves out; a bare `additions &&` would print
  // a 0.
  return (
    <span className="flex min-w-0 flex-1 items-center gap-2 font-mono text-code icon-14">
      {statuses[status].icon}
      <FilePath path={path} className={cn(status === "deleted" && "text-3 line-through")} />
      {additions > 0 && <span className="text-code text-ok">+{additions}</span>}
      {deletions > 0 && <span className="text-code text-danger">−{deletions}</span>}
    </span>
  );
}

interface ChangedFilesListProps {
  files: readonly UncommittedFile[];
  onSelectFile: (path: string) => void;
  disabled: boolean;
  testId: string;
}

export function ChangedFilesList({ files, onSelectFile, disabled, testId }: ChangedFilesListProps) {
  const { t } = useTranslator();
  // Rows are of `type="button"` because `CommitDialog` puts this list inside its form, where a
  // button without a type would submit the commit.
  return (
    <div
      data-testid={testId}
      className="max-h-(--container-sm) overflow-y-auto rounded-2 border p-1"
    >
      <LazyStack items={files} pageSize={20} itemHeight={32} gap="">
        {(file) => (
          <button
            key={file.path}
            type="button"
            disabled={disabled}
            data-testid="commit-file-item"
            className="flex h-control w-full items-center gap-2 rounded-2 px-2 text-left -outline-offset-1 enabled:hover:bg-hover"
            onClick={() => onSelectFile(file.path)}
          >
            <ChangedFile file={file} />
            <Badge variant={statuses[file.status].badge}>{t(statuses[file.status].label)}</Badge>
          </button>
        )}
      </LazyStack>
    </div>
  );
}
