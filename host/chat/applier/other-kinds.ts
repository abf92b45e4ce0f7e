// Under the name of a document or a picture, a text is a file that no program opens. Small models write "[logo]" into
// "logo.png", or a letter into "letter.pdf", and tell the user that it is there.
import { validationError } from "#bridge/shared/errors.ts";
import { officeKindOf } from "#host/office/documents/codec/index.ts";

const picture = /\.(?:png|jpe?g|gif|webp|avif|ico)$/i;

/** Says why a text must not be written under a name. */
export function describeOtherKind(path: string, written = ""): string | undefined {
  const onlyText = `${path} would only hold text, which no program opens under this name.`;
  if (officeKindOf(path))
    return `${onlyText} Create and edit it as you were told for office files. If you were told nothing of them, write a .csv or .html file, and tell the user.`;
  if (picture.test(path))
    return `${onlyText} Copy a picture of the user to this path, or draw an .svg file.`;
  return /\.pdf$/i.test(path) && !written.startsWith("%PDF-")
    ? `${onlyText} Make it by a command, or write an .html file, and tell the user to print that as a PDF.`
    : undefined;
}

const texts = /\.(?:[ct]sv|txt|md|html?|xml|json)$/i;

/** As `describeOtherKind`, for a text that is copied or gets another name. */
export const describeTextAsOtherKind = (from: string, to: string): string | undefined =>
  texts.test(from) ? describeOtherKind(to) : undefined;

export function assertStaysText(from: string, to: string): void {
  const problem = describeTextAsOtherKind(from, to);
  if (problem) throw validationError(problem);
}
