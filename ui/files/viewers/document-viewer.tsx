import { Code, Eye } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Choice } from "#ui/kit/choice.tsx";
import { Drawing } from "#ui/kit/picture.tsx";
import { fileNameOf } from "#ui/shared/file-names.ts";
import { useAppFileContent } from "#ui/base/data/use-app-file-content.ts";
import { showOptions } from "#ui/base/translations/options.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { AppFileEditor } from "../editor/app-file-editor.tsx";
import { PreviewError, PreviewLoading } from "../pane-notice.tsx";
import { MarkdownPreview } from "./markdown-preview.tsx";
import type { ViewedFile } from "./viewed-file.ts";
import { ViewerFrame } from "./viewer-frame.tsx";

const documents = {
  markdown: { label: "Markdown", Preview: MarkdownPreview },
  html: { label: "HTML", Preview: HtmlPreview },
  svg: { label: "SVG", Preview: SvgPreview },
};

const modes = [
  { value: "preview", label: phrase("home:files.viewers.preview"), icon: <Eye /> },
  { value: "code", label: phrase("home:files.viewers.code"), icon: <Code /> },
] as const;

/** A text that the user reads rendered, or edits as source. */
export function DocumentViewer({ kind, ...file }: ViewedFile & { kind: keyof typeof documents }) {
  const { t } = useTranslator("home");
  const [mode, setMode] = useState<"preview" | "code">("preview");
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
        <WithText file={file}>{(text) => <Preview file={file} text={text} />}</WithText>
      )}
    </ViewerFrame>
  );
}

function WithText({ file, children }: { file: ViewedFile; children: (text: string) => ReactNode }) {
  const { content, loading, error } = useAppFileContent(file.appId, file.filePath);
  if (loading) return <PreviewLoading />;
  return error ? <PreviewError message={error.message} /> : children(content ?? "");
}

interface PreviewProps {
  file: ViewedFile;
  text: string;
}

/** Without `allow-same-origin` its scripts reach neither the window, its storage nor the host. */
function HtmlPreview({ file, text }: PreviewProps) {
  return (
    <iframe
      title={file.filePath}
      sandbox="allow-scripts"
      srcDoc={text}
      className="block size-full bg-on-picture scheme-light"
    />
  );
}

/** Made from the text, it follows each change of the file. */
function SvgPreview({ file, text }: PreviewProps) {
  return <Drawing text={text} title={fileNameOf(file.filePath)} className="block p-4" />;
}
