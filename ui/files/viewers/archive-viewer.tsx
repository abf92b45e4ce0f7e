/*
 * Lists the entries of an archive in a virtualized list, with a count and total size in the
 * viewer's header. A query fetches the entries, and the body shows an error with a retry, a
 * loading notice or the list, depending on its state. The header summary appears as soon as there
 * is data, and a notice below the list tells when the entries were truncated.
 */
import { useQuery } from "@tanstack/react-query";
import { File, Folder } from "lucide-react";
import { Virtuoso } from "react-virtuoso";
import type { ArchiveEntry } from "#bridge/contracts/app.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import type { Phrase } from "#ui/base/translations/text-keys.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { revealTurned } from "#ui/shared/user-input/consent-preview.ts";
import { PreviewError, PreviewLoading } from "../pane-notice.tsx";
import { formatByteSize } from "./byte-size.ts";
import type { ViewedFile } from "./viewed-file.ts";
import { ViewerFrame } from "./viewer-frame.tsx";

export function ArchiveViewer(file: ViewedFile) {
  const { t } = useTranslator("home");
  const { appId, filePath } = file;
  const { data, isError, refetch } = useQuery({
    queryKey: queryKeys.appFiles.archiveEntries({ appId, filePath }),
    queryFn: () => ipcClient.app.listArchiveEntries({ appId, filePath }),
    // The viewer mounts anew when the archive has been replaced.
    staleTime: 0,
  });

  const renderBody = () => {
    // The error is tested before the data, because a failed refetch can leave earlier entries in
    // the query. The notice then replaces the list.
    if (isError) {
      return (
        <PreviewError
          message={t("files.viewers.archiveFormatCantListed")}
          onRetry={() => void refetch()}
        />
      );
    }
    if (!data) return <PreviewLoading label={t("files.viewers.readingArchive")} />;
    return (
      <div className="flex h-full flex-col">
        <Virtuoso className="flex-1" data={data.entries} itemContent={renderEntry} />
        {data.truncated && (
          <p className="border-t px-3 py-2 text-small text-2">
            {t("files.viewers.showingFirst5000")}
          </p>
        )}
      </div>
    );
  };
  return (
    <ViewerFrame
      file={file}
      right={data && <span className="mr-1 text-small text-3">{t(summaryOf(data.entries))}</span>}
    >
      {renderBody()}
    </ViewerFrame>
  );
}

/**
 * Counts folders as entries but adds up the sizes of files alone. A folder and two files of 1024
 * and 512 bytes give a count of 3 and a size of 1.5 KB. The result is a phrase, which the
 * component translates, so no translator is needed here.
 */
function summaryOf(entries: ArchiveEntry[]): Phrase {
  const files = entries.filter(({ isDirectory }) => !isDirectory);
  const bytes = files.reduce((sum, { uncompressedSize }) => sum + uncompressedSize, 0);
  return phrase("home:files.viewers.archiveSummary", {
    count: entries.length,
    size: formatByteSize(bytes),
  });
}

/**
 * Stands outside the component because it uses none of its state, which also gives the list the
 * same function on each render.
 */
function renderEntry(_index: number, { name, isDirectory, uncompressedSize }: ArchiveEntry) {
  return (
    <div className="flex h-control items-center gap-1.5 border-b px-3 text-3 icon-14">
      {isDirectory ? <Folder /> : <File />}
      <span className="min-w-0 flex-1 truncate font-mono text-code text-1">
        {revealTurned(name)}
      </span>
      {!isDirectory && (
        <span className="text-small tabular-nums">{formatByteSize(uncompressedSize)}</span>
      )}
    </div>
  );
}
