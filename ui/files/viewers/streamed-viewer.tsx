import { useQuery } from "@tanstack/react-query";
import { FileX } from "lucide-react";
import type { ComponentType } from "react";
import { queryKeys } from "#ui/base/query-keys.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { PaneNotice, PreviewLoading } from "../pane-notice.tsx";
import { appFileUrl, type ViewedFile } from "./viewed-file.ts";
import { ViewerFrame } from "./viewer-frame.tsx";

export interface StreamedFile extends ViewedFile {
  /** Changes with the file, since a page keeps what it has loaded from an address. */
  url: string;
}

/** Shows what is on the disk now: a replaced file anew, and of a deleted one that it is gone. */
export const streamed = (Viewer: ComponentType<StreamedFile>) =>
  function StreamedViewer(file: ViewedFile) {
    const { t } = useTranslator("chat");
    const url = appFileUrl(file);
    const { data: tag } = useQuery({
      queryKey: queryKeys.appFiles.tag(file),
      queryFn: () => readTag(url),
      staleTime: 0,
    });
    if (tag === undefined) return <PreviewLoading />;
    if (tag !== null) return <Viewer key={tag} {...file} url={`${url}?v=${tag}`} />;
    return (
      <ViewerFrame file={file}>
        <PaneNotice icon={<FileX />}>{t("transcript.cards.fileIsDeleted")}</PaneNotice>
      </ViewerFrame>
    );
  };

/** Null for a file that is gone. */
async function readTag(url: string): Promise<string | null> {
  const { status, headers } = await fetch(url, { headers: { Range: "bytes=0-0" } });
  return status === 404 ? null : encodeURIComponent(headers.get("ETag") ?? "");
}
