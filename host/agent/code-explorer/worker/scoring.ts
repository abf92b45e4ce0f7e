/*
 * Rates how well a declaration fits a question, from its names, path and kind alone. parseQuery
 * prepares the question once; scoreSymbol then adds up points for a node, first for single terms
 * and then for the symbol as a whole. Questions about creating, saving or deleting something also
 * go through mutationIntentBonus, whose penalties can make the result negative.
 */
import { posix } from "node:path";
import { queryTerms } from "./query-terms.ts";
import type { GraphNode } from "./symbol-graph.ts";

const mutationVerbs = ["create", "delete", "mutation", "persist", "save", "submit"];
const genericWords =
  "api client component form handle handler hook route send service sink type".split(" ");
const testWords = new Set(["test", "tests", "spec", "vitest"]);

const testPath =
  /[./](test|spec|e2e)\.[jt]sx?$|__tests__|(^|\/)(tests?|testing|e2e|playwright|fixtures|mocks?)(\/|$)/;
const mutationPath = /\/(api|hooks|mutations|services?)\/|\/handler|create|form|submit/;
const displayPath = /dropdown|menu|detail|history|list|logs|success/;
const collectionPath = /container|history|list|logs/;

export interface Query {
  terms: string[];
  /** The whole query, in lower case and without white space. */
  compact: string;
  asksForTests: boolean;
  /** What is created, saved or deleted; undefined for a query about something else. */
  mutationSubjects: string[] | undefined;
}

/**
 * For "create invoice" the only subject is invoice. A verb without a subject gives an empty list,
 * which still turns the mutation rules on; only undefined leaves them off.
 */
export function parseQuery(text: string): Query {
  const terms = queryTerms(text);
  const isSubject = (term: string) =>
    term.length >= 4 && !mutationVerbs.includes(term) && !genericWords.includes(term);
  return {
    terms,
    compact: text.toLowerCase().replace(/\s+/g, ""),
    asksForTests: terms.some((term) => testWords.has(term)),
    mutationSubjects: terms.some((term) => mutationVerbs.includes(term))
      ? terms.filter(isSubject)
      : undefined,
  };
}

/** How well a symbol's names and path fit a query. */
export function scoreSymbol(node: GraphNode, query: Query): number {
  const name = node.name.toLowerCase();
  const qualifiedName = node.qualifiedName.toLowerCase();
  const path = node.filePath.toLowerCase();
  const fileName = posix.basename(path);
  const isUnwantedTest = !query.asksForTests && testPath.test(path);

  // Take "create invoice" and a function createInvoice, with the same qualified name, in
  // src/api/invoices.ts: 30 for each term in the name, 17 for invoice in file name and path, 5 for
  // the kind, 16 for two matches and 35 for the whole name make 133.
  let [score, matched] = [0, 0];
  for (const term of query.terms) {
    const forName = scoreName(name, qualifiedName, term);
    if (forName > 0) matched++;
    score += forName + (fileName.includes(term) ? 12 : 0) + (path.includes(term) ? 5 : 0);
  }
  if (node.kind === "class" || node.kind === "function" || node.kind === "method") score += 5;
  if (matched > 1) score += 8 * matched;
  if (query.compact === name) score += 35;
  if (isUnwantedTest) score /= 2;
  if (!query.mutationSubjects) return score;
  const bonus = mutationIntentBonus([name, qualifiedName], path, query.mutationSubjects);
  return score + bonus - (isUnwantedTest ? 120 : 0);
}

/**
 * The last two cases count only when the qualified name lacks the term, for instance because it is
 * empty.
 */
function scoreName(name: string, qualifiedName: string, term: string): number {
  if (name === term) return 50;
  if (qualifiedName.includes(term)) return 30;
  if (name.startsWith(term)) return 25;
  return name.includes(term) ? 15 : 0;
}

/** Favors the code that changes a thing over the code that lists or shows it. */
function mutationIntentBonus(names: string[], path: string, subjects: string[]): number {
  // Without punctuation, create_invoice also contains the joined verb and subject, createinvoice.
  const [name = "", qualifiedName = ""] = names.map((text) => text.replace(/[^a-z0-9]/g, ""));
  const inNames = (text: string) => name.includes(text) || qualifiedName.includes(text);
  const isPathHit = subjects.some((subject) => path.includes(subject));
  const isHit = isPathHit || subjects.some(inNames);
  const isMutationPath = mutationPath.test(path);
  const verbPairs = mutationVerbs.flatMap((verb) =>
    subjects.filter((subject) => inNames(verb + subject) || inNames(`handle${subject}`)),
  );
  // Rules add up. createInvoice in src/api/invoices.ts gets 35 for the path, 25 for the verb in
  // its name and 70 for one verb pair, so 130. A mutation path costs 120 when neither path nor
  // names hold a subject.
  const rules: [applies: boolean, points: number][] = [
    [isMutationPath, isHit ? 35 : -120],
    [isPathHit && path.startsWith("packages/"), 25],
    [isHit && mutationVerbs.some((verb) => name.includes(verb)), 25],
    [displayPath.test(path), -25],
    [!isMutationPath && collectionPath.test(path), -60],
  ];
  return rules.reduce(
    (sum, [applies, points]) => sum + (applies ? points : 0),
    70 * verbPairs.length,
  );
}
