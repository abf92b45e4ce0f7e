import { lazy, type ReactNode, Suspense, useMemo } from "react";
import { ErrorKind, isVelkrinStudioError } from "#bridge/shared/errors.ts";
import { useAppFileContent } from "#ui/base/data/use-app-file-content.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { PaneNotice, PreviewError, PreviewLoading } from "../pane-notice.tsx";
import { useUnsavedFilePaths } from "./edit-states.ts";

const LoadedFileEditor = lazy(() => import("./loaded-file-editor.tsx"));

interface AppFileEditorProps {
  appId: number | null;
  filePath: string;
  initialLine?: number | null;
  /** Lets the chat tab remember the cursor. */
  persistCursor?: boolean;
  /** What stands here for a file that is no text, or too large. */
  showRefusal?: (reason: string) => ReactNode;
}

/** Edits one text file of an app. It saves by its button, by Ctrl+S, and whenever the user pauses. */
export function AppFileEditor({
  appId,
  filePath,
  initialLine = null,
  persistCursor = false,
  showRefusal,
}: AppFileEditorProps) {
  const { t } = useTranslator("home");
  const { content, readAt, loading, error, refreshFile } = useAppFileContent(appId, filePath);
  const read = useMemo(() => ({ text: content ?? "", readAt }), [content, readAt]);
  // Edits stay within reach when their file has gone from the disk.
  const hasEdits = useUnsavedFilePaths(appId).has(filePath);
  const spinner = <PreviewLoading label={t("preview.loadingFileContent")} />;

  if (loading) return spinner;
  if (showRefusal && isRefusal(error) && !hasEdits) return showRefusal(error.message);
  if (error && !hasEdits)
    return <PreviewError message={t("files.editor.error", { message: error.message })} />;
  if (appId === null || (content === null && !hasEdits))
    return <PaneNotice>{t("preview.noContentAvailable")}</PaneNotice>;
  return (
    <Suspense fallback={spinner}>
      <LoadedFileEditor
        key={`${appId}:${filePath}`}
        appId={appId}
        filePath={filePath}
        read={read}
        initialLine={initialLine}
        persistCursor={persistCursor}
        onFocus={() => void refreshFile()}
      />
    </Suspense>
  );
}

const isRefusal = (error: unknown): error is Error =>
  isVelkrinStudioError(error) && error.kind === ErrorKind.Validation;
