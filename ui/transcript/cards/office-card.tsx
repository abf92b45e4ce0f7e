/*
 * Previews an office file of the selected app inside a transcript card. The app's id and the
 * card's path key a query that has the file parsed over the bridge, and its outcome decides
 * between the preview, an error message and a note. The parsed data has no known type here, so the
 * preview looks for worksheets: a workbook goes to the table view, anything else is reduced to
 * lines of text.
 */
import { skipToken, useQuery } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import { FileText } from "lucide-react";
import { lazy, Suspense } from "react";
import { withoutNoteSigns } from "#bridge/shared/office/note-signs.ts";
import { officeTextLines } from "#bridge/shared/office/text.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { asRecord } from "./json.ts";
import type { CardInput } from "./frame/card-input.ts";
import { ToolCardFileTitle, ToolCardNote } from "./frame/card-texts.tsx";
import { ToolCard, ToolCardBody, ToolCardHeader } from "./frame/tool-card.tsx";

/**
 * The table view is fetched when a workbook is first shown, not together with this card.
 */
const OfficeSheets = lazy(() => import("./office-sheets.tsx"));

/** Shows what stands in a document, a presentation or a workbook of the app. */
export function OfficeFileCard({ properties: { path } }: CardInput) {
  const { t } = useTranslator("chat");
  const appId = useAtomValue(selectedAppIdAtom);
  // Without an app or a path skipToken keeps the query idle, so the 0 and "" in the key never
  // reach parseFile. Data is undefined until something has loaded and null for a deleted file. An
  // error is shown only when there is no earlier data to preview.
  const { data: file, error } = useQuery({
    queryKey: queryKeys.appFiles.officeTree({ appId: appId ?? 0, filePath: path ?? "" }),
    queryFn:
      appId === null || !path
        ? skipToken
        : () => ipcClient.office.parseFile({ appId, relPath: path }),
    // A later turn may have edited the file.
    staleTime: 0,
  });
  return (
    <ToolCard>
      <ToolCardHeader icon={<FileText />}>
        <ToolCardFileTitle path={path} />
      </ToolCardHeader>
      <ToolCardBody>
        <div
          tabIndex={0}
          className="flex max-h-sm flex-col gap-2 overflow-auto rounded-2 bg-sunken px-2.5 py-2 -outline-offset-2"
        >
          {file ? (
            <OfficePreview data={file.data} />
          ) : (
            <ToolCardNote>
              {error?.message ??
                t(
                  file === null
                    ? "transcript.cards.fileIsDeleted"
                    : "transcript.cards.loadingPreview",
                )}
            </ToolCardNote>
          )}
        </div>
      </ToolCardBody>
    </ToolCard>
  );
}

function OfficePreview({ data }: { data: unknown }) {
  const { t } = useTranslator("chat");
  // An empty array of worksheets is truthy as well, so it also takes this branch. Suspense has no
  // fallback: the place stays blank until the table view has loaded.
  if (asRecord(data).worksheets)
    return (
      <Suspense>
        <OfficeSheets workbook={data} />
      </Suspense>
    );
  // Empty lines are dropped before joining; if no text is left, the note for an empty document
  // stands in.
  const text = withoutNoteSigns(officeTextLines(data).filter(Boolean).join("\n"));
  return (
    <ToolCardNote className="own-direction text-ui">
      {text || t("transcript.cards.emptyDocument")}
    </ToolCardNote>
  );
}
