// Under the name of a document or a picture, a text is a file that no program opens. Small models write "[logo]" into
// "logo.png", or a letter into "letter.pdf", and tell the user that it is there. To make a PDF they also copy
// "letter.docx" to "letter.pdf", and to put "may.xlsx" into a new folder they rename it to "Invoices". Office programs
// take a page under such a name for one, and load pictures whose addresses may hold what the model has read.
import { basename, parse } from "node:path/posix";
import { validationError } from "#bridge/shared/errors.ts";
import { binaryExtensions, fileExtension, mimeTypeForPath } from "#bridge/shared/mime-types.ts";
import { isClosedDocument, officeKindOf } from "#host/office/documents/codec/index.ts";

const picture = /\.(?:png|jpe?g|gif|webp|avif|ico)$/i;

/** Templates, and documents of which we know nothing else. */
const otherOfOffice = /\.(?:rtf|dot|xlt|pot|pps|ot[tspg]|odg|fod[tspg]|sx[wci]|wri|mht(?:ml)?)$/i;

const isOfOffice = (path: string) =>
  officeKindOf(path) !== undefined ||
  otherOfOffice.test(path) ||
  (isClosedDocument(path) && !/\.pdf$/i.test(path));

/** Says why a text must not be written under a name. */
export function describeOtherKind(path: string, written = ""): string | undefined {
  const onlyText = `${path} would only hold text, which no program opens under this name.`;
  if (/\.pdf$/i.test(path))
    return written.startsWith("%PDF-")
      ? undefined
      : `${onlyText} Make it by a command, or write an .html file, and tell the user to print that as a PDF.`;
  const isRichText = written.startsWith(String.raw`{\rtf`);
  if (isOfOffice(path) && !(isRichText && /\.rtf$/i.test(path)))
    return `${onlyText} Create and edit it as you were told for office files. If you were told nothing of them, write a .csv or .html file, and tell the user.`;
  return picture.test(path)
    ? `${onlyText} Copy a picture of the user to this path, or draw an .svg file.`
    : undefined;
}

/** As `describeOtherKind`, for a file that is copied or gets another name. */
export function describeLostKind(from: string, to: string): string | undefined {
  const [held, named] = [from, to].map(mimeTypeForPath);
  const ending = fileExtension(from);
  if (ending === fileExtension(to) || (picture.test(from) && picture.test(to))) return undefined;
  if (held ? held === named : !isOfOffice(to)) return undefined;
  const isText = !binaryExtensions.includes(ending);
  const problem = isText ? describeOtherKind(to) : undefined;
  if (problem) return problem;
  if (named) {
    const isDocument = officeKindOf(from) ?? (isClosedDocument(from) || held?.startsWith("image/"));
    // An office file is an archive.
    return isDocument && named !== "application/zip"
      ? `${to} would still hold a ${ending} file, which no program opens under this name. Convert it by a command, or tell the user how to save it as ${fileExtension(to)}.`
      : undefined;
  }
  const name = basename(to);
  // A year is no ending. "LICENSE.md" may become "LICENSE", and other texts ".env", "CNAME" or "Makefile".
  const isMeant =
    /.\.(?=\w*[a-z])\w+$/i.test(name) ||
    (isText && (/^[._]|^[A-Z]+$|file$/.test(name) || name === parse(from).name));
  return isMeant
    ? undefined
    : `No program would open ${to}, which lacks the ending ${ending}. If it is to be a folder, pass ${to}/${basename(from)}.`;
}

export function assertKeepsKind(from: string, to: string): void {
  const problem = describeLostKind(from, to);
  if (problem) throw validationError(problem);
}
