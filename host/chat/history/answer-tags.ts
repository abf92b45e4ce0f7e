import { decodeXmlAttribute, decodeXmlText } from "#bridge/shared/escaping.ts";
import { closedPart } from "../response-tags/closed-part.ts";
import { stripVelkrinTags } from "./text.ts";

/** The text of a file is not sent again when it is longer than this. */
const maxRepeatedText = 1000;
/** Files that tags have written are also sent with the codebase, so this only shows the form. */
const maxRepeatedFile = 300;
const maxOutcomeLength = 500;

const element = (kinds: string) =>
  new RegExp(`<velkrin-studio-(${kinds})(?=[\\s>])([^>]*)>(.*?)</velkrin-studio-\\1>\\n?`, "gs");
const changes = element("write|search-replace|rename|delete|copy|add-dependency|execute-sql");
/** The rest of a text whose last change was cut off, up to the mark that says so. */
const cutChange =
  /<velkrin-studio-(write|search-replace|execute-sql)(?=[\s>])([^>]*)>.*?(\n\n\[Response [a-z ]+\])?$/s;
const reports = element("output");
const cards = element(
  "step-limit|write-plan|exit-plan|app-blueprint|test-assertions|problem-report",
);

/** Says that an edit is asked for again. What came of that is told by itself. */
export const RETRIED_EDIT =
  "Could not apply Turbo Edits properly for some of the files; re-generating code...";

const verdicts = {
  approved: "Carried out from your last answer",
  rejected: "The user rejected these changes of your last answer, so nothing of them was done",
  undecided:
    "Not carried out, since the user has not approved them. If they are still wanted, they must be made anew",
  waiting:
    "Not carried out yet, since the user has not approved them. They still can, so do not write them again unless asked",
};

export type Verdict = keyof typeof verdicts;

/** Where lines follow that tell of single changes. */
const verdictsWithReports: Partial<Record<Verdict, string>> = {
  // An edit that was skipped is among the changes, too: its own line tells that.
  approved: "Asked for in your last answer, and carried out but for the failures below",
  // An approval may have failed after its SQL.
  rejected:
    "The user rejected these changes of your last answer, so nothing of them was done but the SQL that is said below to have run",
};

/** The text without the tags that changed something, and what became of those. */
export function readAnswerTags(
  text: string,
  verdict: Verdict,
  { writesTags }: { writesTags: boolean },
): { text: string; outcomes: string[] } {
  const closed = closedPart(text, /<\/velkrin-studio-[a-z-]+>/g);
  const told: string[] = [];
  const failures: string[] = [];
  const rest = text.slice(closed.length).replace(cutChange, (_, kind, attributes, mark = "") => {
    const path = attributeOf(String(attributes), "path");
    failures.push(`Cut off before its end, so nothing of it was done: ${kind} ${path}`.trim());
    return String(mark);
  });
  if (closed === "") return { text: rest, outcomes: failures };
  const shown = closed
    .replace(changes, (whole, kind: string, attributes: string, body: string) => {
      const maxLength = kind === "write" ? maxRepeatedFile : maxRepeatedText;
      const isShown = writesTags && whole.length <= maxLength;
      if (!isShown || verdict !== "approved") told.push(describeChange(kind, attributes, body));
      if (!isShown) return "";
      // The text of an install is what the package manager has printed.
      return kind === "add-dependency" ? whole.replace(/>.*(?=<\/)/s, ">") : whole;
    })
    .replace(reports, (_, _kind, attributes: string, body: string) => {
      const message = attributeOf(attributes, "message");
      if (message !== RETRIED_EDIT)
        failures.push(cutOutcome(`${message}: ${decodeXmlText(body.trim())}`));
      return "";
    })
    .replace(cards, "");
  const outcome = (failures.length > 0 && verdictsWithReports[verdict]) || verdicts[verdict];
  const changed = told.length > 0 ? [`${outcome}: ${told.join("; ")}.`] : [];
  const all = shown + rest;
  const prose = () => stripVelkrinTags(all).replaceAll(/\n{3,}/g, "\n\n");
  return { text: writesTags ? all : prose(), outcomes: [...changed, ...failures] };
}

/** The reason of a failed install is at its end. */
export const cutOutcome = (text: string) =>
  text.length > maxOutcomeLength
    ? `${text.slice(0, maxOutcomeLength / 2)}…${text.slice(-maxOutcomeLength / 2)}`.toWellFormed()
    : text;

function describeChange(kind: string, attributes: string, body: string): string {
  const path = attributeOf(attributes, "path");
  if (kind === "write") return `wrote ${path} (${body.length} characters)`;
  if (kind === "search-replace") return `changed ${path}`;
  const values = [...attributes.matchAll(/"([^"]*)"/g)].map(([, value = ""]) =>
    decodeXmlAttribute(value),
  );
  const named = `${kind} ${values.join(" ")}`.trim();
  return kind === "execute-sql" ? `${named}: ${cutOutcome(decodeXmlText(body.trim()))}` : named;
}

const attributeOf = (attributes: string, name: string) =>
  decodeXmlAttribute(new RegExp(`(?:^|\\s)${name}="([^"]*)"`).exec(attributes)?.[1] ?? "");
