import { skipToken, useQuery } from "@tanstack/react-query";
import { useAtomValue } from "jotai";
import { FileText } from "lucide-react";
import { columnFromOne } from "#bridge/shared/office/cell-references.ts";
import { collectOfficeText, officeTextLines } from "#bridge/shared/office/text.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { queryKeys } from "#ui/base/query-keys.ts";
import { selectedAppIdAtom } from "#ui/base/state/selection.ts";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { asList, asRecord, asText } from "./json.ts";
import type { CardInput } from "./frame/card-input.ts";
import { ToolCardFileTitle, ToolCardNote, ToolCardSection } from "./frame/card-texts.tsx";
import { ToolCard, ToolCardBody, ToolCardHeader } from "./frame/tool-card.tsx";

/** Of the rows of a sheet, and the cells of a row. A workbook of 100,000 cells would freeze the chat. */
const maxShown = 100;

/** Shows what stands in a document, a presentation or a workbook of the app. */
export function OfficeFileCard({ properties: { path } }: CardInput) {
  const { t } = useTranslator("chat");
  const appId = useAtomValue(selectedAppIdAtom);
  const { data: file } = useQuery({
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
            <ToolCardNote>{t("transcript.cards.loadingPreview")}</ToolCardNote>
          )}
        </div>
      </ToolCardBody>
    </ToolCard>
  );
}

function OfficePreview({ data }: { data: unknown }) {
  const { t } = useTranslator("chat");
  const { worksheets } = asRecord(data);
  if (worksheets)
    return asList(worksheets).map((sheet, index) => (
      <OfficeSheetTable key={index} sheet={sheet} index={index} />
    ));
  const text = officeTextLines(data).filter(Boolean).join("\n");
  return (
    <ToolCardNote className="text-ui">{text || t("transcript.cards.emptyDocument")}</ToolCardNote>
  );
}

/** By column: a sheet holds only the cells that are filled. */
function cellsInPlace(cells: unknown): unknown[] {
  const placed: unknown[] = [];
  for (const cell of asList(cells))
    placed[(columnFromOne(asText(asRecord(cell).reference)) || placed.length + 1) - 1] = cell;
  return Array.from(placed.slice(0, maxShown));
}

function cellText(cell: unknown): string {
  const { value, error, formula } = asRecord(cell);
  if (formula && (value ?? error ?? null) === null)
    return String(phrase("chat:transcript.cards.notCalculated"));
  return asText(error) || collectOfficeText(cell).join(" ");
}

function OfficeSheetTable({ sheet, index }: { sheet: unknown; index: number }) {
  const { t } = useTranslator("chat");
  const { name, rows } = asRecord(sheet);
  const hiddenRows = asList(rows).length - maxShown;
  return (
    <ToolCardSection label={asText(name) || t("transcript.cards.sheet", { value: index + 1 })}>
      <table className="w-full bg-paper text-small text-2">
        <tbody>
          {asList(rows)
            .slice(0, maxShown)
            .map((row, rowIndex) => (
              <tr key={rowIndex}>
                {cellsInPlace(asRecord(row).cells).map((cell, cellIndex) => (
                  <td key={cellIndex} className="border px-2 py-1">
                    {cellText(cell)}
                  </td>
                ))}
              </tr>
            ))}
        </tbody>
      </table>
      {hiddenRows > 0 && (
        <ToolCardNote>{t("transcript.cards.moreRows", { count: hiddenRows })}</ToolCardNote>
      )}
    </ToolCardSection>
  );
}
