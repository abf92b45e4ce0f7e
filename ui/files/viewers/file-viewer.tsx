import { type ComponentType, lazy, Suspense } from "react";
import { AppFileEditor } from "../editor/app-file-editor.tsx";
import { classifyFileKind, type FileKind } from "../file-kinds.ts";
import { PreviewLoading } from "../pane-notice.tsx";
import { ArchiveViewer } from "./archive-viewer.tsx";
import { DocumentViewer } from "./document-viewer.tsx";
import { FontViewer } from "./font-viewer.tsx";
import { ImageViewer } from "./image-viewer.tsx";
import { PdfViewer } from "./pdf-viewer.tsx";
import { AudioViewer, VideoViewer } from "./player-viewers.tsx";
import { streamed } from "./streamed-viewer.tsx";
import { UnsupportedFileViewer } from "./unsupported-file-viewer.tsx";
import type { ViewedFile } from "./viewed-file.ts";

interface FileViewerProps extends ViewedFile {
  /** The line that a code file opens at. */
  initialLine?: number | null;
  /** Shows another file of the project, to which this one links. */
  onOpenFile(path: string): void;
}

/** A large viewer may be a `lazy` component. */
const viewers: Record<FileKind, ComponentType<FileViewerProps>> = {
  code: (props) => (
    <AppFileEditor
      {...props}
      persistCursor
      showRefusal={(reason) => <UnsupportedFileViewer {...props} reason={reason} />}
    />
  ),
  markdown: (props) => <DocumentViewer {...props} kind="markdown" />,
  html: (props) => <DocumentViewer {...props} kind="html" />,
  svg: (props) => <DocumentViewer {...props} kind="svg" />,
  image: streamed(ImageViewer),
  video: streamed(VideoViewer),
  audio: streamed(AudioViewer),
  pdf: streamed(PdfViewer),
  csv: lazy(() => import("../office/csv/csv-editor.tsx")),
  xlsx: lazy(() => import("../office/xlsx/xlsx-editor.tsx")),
  docx: lazy(() => import("../office/docx/docx-editor.tsx")),
  pptx: lazy(() => import("../office/pptx/pptx-viewer.tsx")),
  archive: streamed(ArchiveViewer),
  font: streamed(FontViewer),
  unsupported: UnsupportedFileViewer,
};

/** Shows a file in the viewer or editor of its kind. Each file gets a new one, with fresh state. */
export function FileViewer(props: FileViewerProps) {
  const Viewer = viewers[classifyFileKind(props.filePath)];
  return (
    <Suspense key={`${props.appId}:${props.filePath}`} fallback={<PreviewLoading />}>
      <Viewer {...props} />
    </Suspense>
  );
}
