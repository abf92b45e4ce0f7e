// Text under the name of an office file would take the place of a document, and no program opens it.
import { validationError } from "#bridge/shared/errors.ts";
import { officeKindOf } from "#host/office/documents/codec/index.ts";

export const describeOfficeFile = (path: string): string | undefined =>
  officeKindOf(path) &&
  `${path} would only hold text, which no program opens under this name. Create and edit it as you were told for office files. If you were told nothing of them, write a .csv or .html file, and tell the user.`;

const texts = /\.(?:[ct]sv|txt|md|html?|xml|json)$/i;

/** As `describeOfficeFile`, for a text that is copied or gets another name. */
export const describeTextAsOfficeFile = (from: string, to: string): string | undefined =>
  texts.test(from) ? describeOfficeFile(to) : undefined;

export function assertStaysText(from: string, to: string): void {
  const problem = describeTextAsOfficeFile(from, to);
  if (problem) throw validationError(problem);
}
