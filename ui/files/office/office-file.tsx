import { type ReactNode, useEffect, useState } from "react";
import { errorMessage } from "#bridge/shared/errors.ts";
import type { DocumentTree } from "#bridge/shared/office/document-tree.ts";
import type { PresentationTree } from "#bridge/shared/office/presentation-tree.ts";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { showError } from "#ui/shell/toasts/toasts.tsx";
import { PreviewError, PreviewLoading } from "../pane-notice.tsx";
import type { ViewedFile } from "../viewers/viewed-file.ts";

type Trees = { docx: DocumentTree; pptx: PresentationTree; xlsx: WorkbookTree };

export async function parseOfficeFile<Kind extends keyof Trees>(kind: Kind, file: ViewedFile) {
  const parsed = await ipcClient.office.parseFile({ appId: file.appId, relPath: file.filePath });
  if (parsed?.kind !== kind)
    throw new Error("Couldn't read this file. It may be corrupted or missing.");
  return parsed.data as Trees[Kind];
}

export const showSaveFailure = (error: unknown) =>
  showError(`Failed to save: ${errorMessage(error)}`);

interface LoadedFileProps<Content> {
  file: ViewedFile;
  /** Must be the same function at every render. */
  load: (file: ViewedFile) => Promise<Content>;
  children: (content: Content) => ReactNode;
}

/** Loads a file once. A query would fetch it again after each turn, under the user's edits. */
export function LoadedFile<Content>({ file, load, children }: LoadedFileProps<Content>) {
  const { appId, filePath } = file;
  const [result, setResult] = useState<{ content: Content } | { error: string }>();
  useEffect(() => {
    let isWanted = true;
    load({ appId, filePath }).then(
      (content) => isWanted && setResult({ content }),
      (error) => isWanted && setResult({ error: errorMessage(error) || "Failed to load file" }),
    );
    return () => {
      isWanted = false;
      setResult(undefined);
    };
  }, [appId, filePath, load]);

  if (!result) return <PreviewLoading />;
  return "error" in result ? <PreviewError message={result.error} /> : children(result.content);
}
