import { validationError } from "#bridge/shared/errors.ts";

const redacted = "[redacted]";

const key = String.raw`[ \t]*(?:export[ \t]+)?[\w.-]+(?:[ \t]*=[ \t]*|:[ \t]+)`;
const quotedValue = ["'", '"', "`"].map((q) => String.raw`${q}(?:\\${q}|[^${q}])*${q}`).join("|");
/** A "#" within a word is a part of it: many passwords hold one. */
const bareValue = String.raw`(?:(?<![ \t])#|[^\s#])\S*(?:[ \t]+[^\s#]\S*)*`;
const comment = String.raw`[ \t]*(?:#[^\r\n]*)?`;
/** An assignment, which may span several lines, or else one whole line. */
const statement = new RegExp(
  String.raw`(${key})(${quotedValue}|${bareValue})?(${comment})(?![^\r\n])|[^\r\n]+`,
  "g",
);

/** People keep their other keys in lines that they have switched off. */
const assignmentInComment = /^(\s*#[\s#]*(?:export[ \t]+)?[\w.-]+[ \t]*=[ \t]*)\S.*/;

/** Whether a file name is `.env`, `.env.<suffix>` or `.envrc`. */
export function isDotenvName(name: string): boolean {
  return /^\.env(rc|\..+)?$/i.test(name);
}

export function isDotenvPath(path: string): boolean {
  const segments = path.replace(/^attachments:/, "").split(/[\\/]/);
  return isDotenvName(segments.at(-1) ?? "");
}

/** Keeps keys, comments and line breaks. A line that is neither may be part of a secret too. */
export function redactDotenvValues(text: string): string {
  return text.replace(statement, (whole, head?: string, value?: string, tail?: string) => {
    if (head === undefined) return /^\s*(#|$)/.test(whole) ? redactComment(whole) : redacted;
    const isEmpty = value === undefined || /^(''|""|``)$/.test(value);
    const lineBreaks = value?.match(/\r\n|\r|\n/g) ?? [];
    const shown = isEmpty ? value : [redacted, ...lineBreaks.map((end) => end + redacted)].join("");
    return head + (shown ?? "") + redactComment(tail ?? "");
  });
}

const redactComment = (text: string) =>
  text.replace(assignmentInComment, (_whole, head: string) => head + redacted);

/** Refuses to give a model's copy of a dotenv file a name under which it would be shown its values. */
export function assertStaysDotenv(from: string, to: string): void {
  if (isDotenvPath(from) && !isDotenvPath(to))
    throw validationError(
      `${to} would show the secrets of ${from}. Choose a name that begins with .env`,
    );
}
