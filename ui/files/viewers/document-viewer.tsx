/*
 * Shows a Markdown, HTML or SVG file either rendered or in the source editor, with a switch
 * between the two in the header. The kind picks a label and a preview component from one table,
 * and the mode decides whether that preview or the editor is mounted. The Markdown and HTML
 * previews get their text through a common loader, while the SVG preview fetches its file by URL.
 * A new request for a line turns an open viewer to its source.
 */
import { useQuery } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import { Code, Eye } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Choice } from "#ui/kit/choice.tsx";
import { Drawing } from "#ui/kit/picture.tsx";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { useAppFileContent } from "#ui/base/data/use-app-file-content.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { selectedCodeFileAtom } from "#ui/base/state/panels.ts";
import { showOptions } from "#ui/base/translations/options.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { AppFileEditor } from "../editor/app-file-editor.tsx";
import { PreviewError, PreviewLoading } from "../pane-notice.tsx";
import { HtmlPreview } from "./html-preview.tsx";
import { MarkdownPreview } from "./markdown-preview.tsx";
import { appFileUrl, type ViewedFile } from "./viewed-file.ts";
import { ViewerFrame } from "./viewer-frame.tsx";

/**
 * The keys of this table are also the permitted values of the kind prop, so a new kind of document
 * starts with an entry here.
 */
const documents = {
  markdown: { label: "Markdown", Preview: MarkdownFilePreview },
  html: { label: "HTML", Preview: HtmlFilePreview },
  svg: { label: "SVG", Preview: SvgPreview },
};

const modes = [
  { value: "preview", label: phrase("home:files.viewers.preview"), icon: <Eye /> },
  { value: "code", label: phrase("home:files.viewers.code"), icon: <Code /> },
] as const;

interface DocumentFile extends ViewedFile {
  /** Shows another file of the project, to which this one links. */
  onOpenFile(path: string): void;
}

interface DocumentViewerProps extends DocumentFile {
  kind: keyof typeof documents;
  /** Such as that of a match. Only the source shows it. */
  initialLine?: number | null;
}

/** A text that the user reads rendered, or edits as source. */
export function DocumentViewer({ kind, initialLine = null, ...file }: DocumentViewerProps) {
  const { t } = useTranslator("home");
  const [mode, setMode] = useState<"preview" | "code">(initialLine === null ? "preview" : "code");
  // Each request is a new record, also one for the same line after a look at the preview.
  const asked = useAtomValue(selectedCodeFileAtom);
  // Starts with the current request, because the initial mode has already taken account of it.
  const [answered, setAnswered] = useState(asked);
  // State is set during render, not in an effect, so React renders again with the new mode before
  // the old one is painted. Recording the request makes the condition false the next time; without
  // that the renders would never end. A request without a line leaves the mode as it is.
  if (asked !== answered) {
    setAnswered(asked);
    if (initialLine !== null) setMode("code");
  }
  const { label, Preview } = documents[kind];
  return (
    <ViewerFrame
      file={file}
      fileTypeLabel={label}
      right={
        <Choice
          aria-label={t("files.viewers.view")}
          className="mr-1 h-slim text-small @max-lg:[&_svg]:hidden"
          options={showOptions(modes, t)}
          value={mode}
          onValueChange={setMode}
        />
      }
    >
      {mode === "code" ? (
        <AppFileEditor appId={file.appId} filePath={file.filePath} persistCursor />
      ) : (
        <Preview {...file} />
      )}
    </ViewerFrame>
  );
}

function MarkdownFilePreview(file: DocumentFile) {
  return <WithText file={file}>{(text) => <MarkdownPreview {...file} text={text} />}</WithText>;
}

/**
 * The key gives each file path a preview of its own, so no state carries over from one file to
 * another.
 */
function HtmlFilePreview(file: ViewedFile) {
  return (
    <WithText file={file}>
      {(text) => <HtmlPreview key={file.filePath} text={text} title={file.filePath} />}
    </WithText>
  );
}

/**
 * Calls its child function with the text once loading has ended without an error, so the previews
 * need not handle either state. Missing content is passed on as an empty text.
 */
function WithText({ file, children }: { file: ViewedFile; children: (text: string) => ReactNode }) {
  const { content, loading, error } = useAppFileContent(file.appId, file.filePath);
  if (loading) return <PreviewLoading />;
  return error ? <PreviewError message={error.message} /> : children(content ?? "");
}

/** Loaded like a picture: many a drawing is larger than the texts that can be edited. */
function SvgPreview(file: ViewedFile) {
  const { data, error } = useQuery({
    queryKey: queryKeys.appFiles.drawing(file),
    queryFn: () => loadDrawing(appFileUrl(file)),
    staleTime: 0,
  });
  if (error) return <PreviewError message={error.message} />;
  // Compared with undefined because a blank file yields an empty string, which a plain truth test
  // would take for loading.
  if (data === undefined) return <PreviewLoading />;
  return <Drawing text={data} title={fileNameOf(file.filePath)} className="block p-4" />;
}

/**
 * A fetch does not reject on an HTTP error status, so the status is checked here. The body is read
 * first because it serves both outcomes: as the drawing, or as the message of the error that the
 * preview shows.
 */
async function loadDrawing(url: string): Promise<string> {
  const response = await fetch(url);
  const text = await response.text();
  if (!response.ok) throw new Error(text);
  return text;
}
