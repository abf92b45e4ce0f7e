import type { DocumentTree } from "#bridge/shared/office/document-tree.ts";
import type { PresentationTree } from "#bridge/shared/office/presentation-tree.ts";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { PreviewError, PreviewLoading } from "../pane-notice.tsx";
import type { ViewedFile } from "../viewers/viewed-file.ts";

type Trees = { docx: DocumentTree; pptx: PresentationTree; xlsx: WorkbookTree };

/** Reads the file, or `unsaved`, which is another form of it in base64. */
export async function parseOfficeFile<Kind extends keyof Trees>(
  kind: Kind,
  file: ViewedFile,
  unsaved?: string,
) {
  const named = { appId: file.appId, relPath: file.filePath };
  const parsed = await ipcClient.office.parseFile({ ...named, unsaved });
  if (parsed?.kind === kind) return parsed.data as Trees[Kind];
  const isGone = (await ipcClient.office.getFileVersion(named)) === null;
  const reason = isGone
    ? phrase("chat:transcript.cards.fileIsDeleted")
    : phrase("home:files.office.couldntReadFileMay");
  throw new Error(String(reason));
}

/** Stands in place of an editor or viewer while its file loads, and when that has failed. */
export function NotLoaded({ error }: { error: Error | null }) {
  const { t } = useTranslator("home");
  if (!error) return <PreviewLoading />;
  return <PreviewError message={error.message || t("files.office.failedLoadFile")} />;
}
