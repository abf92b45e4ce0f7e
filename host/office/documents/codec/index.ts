// The only way to and from office files. The code of a format is loaded on its first use.
import { ErrorKind, errorMessage, VelkrinStudioError } from "#bridge/shared/errors.ts";
import type { DocumentTree } from "#bridge/shared/office/document-tree.ts";
import type { PresentationTree } from "#bridge/shared/office/presentation-tree.ts";
import { pageSize } from "../paper.ts";
import type { MergeTexts } from "./docx/merge-fields.ts";
import type { WorkbookTree } from "#bridge/shared/office/workbook-tree.ts";

export const officeKinds = ["docx", "xlsx", "pptx"] as const;
export type OfficeKind = (typeof officeKinds)[number];

function operation<Input, Result>(failure: string, load: () => Promise<(input: Input) => Result>) {
  let loading: ReturnType<typeof load> | undefined;
  return async (input: Input): Promise<Result> => {
    const run = await (loading ??= load());
    try {
      return run(input);
    } catch (error) {
      const message = `${failure}: ${errorMessage(error)}`;
      throw new VelkrinStudioError(message, ErrorKind.Validation, { cause: error });
    }
  };
}

export const generateOfficeDocument = operation<DocumentTree, Uint8Array>(
  "Cannot write the document",
  async () => (await import("./docx/write-document.ts")).writeDocument,
);
export const generateOfficeWorkbook = operation<WorkbookTree, Uint8Array>(
  "Cannot write the workbook",
  async () => (await import("./xlsx/write-workbook.ts")).writeWorkbook,
);
export const generateOfficePresentation = operation<PresentationTree, Uint8Array>(
  "Cannot write the presentation",
  async () => (await import("./pptx/write-presentation.ts")).writePresentation,
);
export const parseOfficeDocument = operation<Uint8Array, DocumentTree>(
  "Not a readable DOCX file",
  async () => (await import("./docx/read-document.ts")).readDocument,
);
/** Its texts also hold the signs of notes, for the editor. */
export const parseDocumentToEdit = operation<Uint8Array, DocumentTree>(
  "Not a readable DOCX file",
  async () => (await import("./docx/read-document.ts")).readDocumentToEdit,
);
export const parseOfficeWorkbook = operation<Uint8Array, WorkbookTree>(
  "Not a readable XLSX file",
  async () => (await import("./xlsx/read-workbook.ts")).readWorkbook,
);
export const parseOfficePresentation = operation<Uint8Array, PresentationTree>(
  "Not a readable PPTX file",
  async () => (await import("./pptx/read-presentation.ts")).readPresentation,
);

/** Whether a tool has written the file, and nobody has changed it since; or nobody has written it. */
export const isSealedFile = operation<Uint8Array, boolean>(
  "Not a readable office file",
  async () => {
    const { OfficePackage } = await import("./office-package.ts");
    return (bytes) => bytes.length === 0 || OfficePackage.open(bytes).isSealed;
  },
);

/** The merge fields of a document become the texts {{Name}}, which are filled like any other. */
export const writeMergeFieldsAsTexts = operation<Uint8Array, MergeTexts>(
  "Not a readable DOCX file",
  async () => (await import("./docx/merge-fields.ts")).writeMergeFieldsAsTexts,
);

export const officeParsers = {
  docx: parseOfficeDocument,
  xlsx: parseOfficeWorkbook,
  pptx: parseOfficePresentation,
};

/** A presentation has one slide, as when its program begins a new one. */
export function emptyOfficeFile(kind: OfficeKind): Promise<Uint8Array> {
  if (kind === "docx") return generateOfficeDocument({ sections: [{ pageSize, children: [] }] });
  if (kind === "xlsx") return generateOfficeWorkbook({ worksheets: [] });
  return generateOfficePresentation({ slides: [{ children: [] }] });
}

/** By the extension, in any case. A file with macros has an "m" in the place of the "x". */
export function officeKindOf(path: string): OfficeKind | undefined {
  const extension = /\.([^./\\]+)$/.exec(path.toLowerCase())?.[1];
  return officeKinds.find((kind) => extension === kind || extension === kind.replace(/x$/, "m"));
}

/** Whether it is a document in a format whose text nothing here reads. */
export const isClosedDocument = (path: string): boolean =>
  /\.(?:pdf|doc|xls|xlsb|ppt|od[tsp]|wp[ds]|pages|numbers|msg)$/i.test(path);

/** What a model can do about such a document. */
export const describeClosedDocument = (name: string): string =>
  `Nothing here reads the text of ${name}. If you need it, ask the user to paste it, or to attach pictures of the pages or a .docx, .xlsx or .pptx file.`;
