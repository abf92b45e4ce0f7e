// Which tool calls of a mission need a human in the loop.
import { defaultHitlPolicy, type HitlPolicy } from "#bridge/contracts/mission.ts";

/** "rm" with the rest of its command: options may come in any order, also after the paths. */
const removal = /(?<![\w-])rm(\s[^;&|\n]*)/g;
/** The same in the shells of Windows, with the rest of its command. */
const windowsRemoval = /(?<![\w-])(?:rmdir|rd|del|erase|remove-item)([\s/][^]*)/;

/** Also to the end, where a quote is an apostrophe. */
const quoted = /"(?:[^"\\]+|\\.)*"?|'[^']*'?/gs;

/** Stands for whatever an agent's browser may send: a letter, an order or only a search. */
export const websiteSubmission = "submit_to_website";

/** A rule matches by the name of the tool or by its arguments. */
const rules = [
  {
    category: "external_communication",
    flag: "blockExternalCommunication",
    name: /email|^(?:gmail|resend)|slack_post|(?<![a-z])(?:send|reply|publish(?!e)|(?:post|forward|create|add|schedule)_(?:[a-z]+_)*(?:message|comment|tweet|post)s?(?![a-z]))|^submit_to_website$/,
    // Some services send by a mere address. Manuals describe a function of that name, and ask for nothing.
    args: (text: string) => /webhook|\/\/hooks?\.|(?:send|post)message\?/.test(text),
  },
  {
    category: "git_push",
    flag: "blockGitPush",
    name: /^git_push$|push_(?:remote|branch|files)/,
    args: pushesToGit,
  },
  {
    category: "financial_spend",
    flag: "blockFinancialSpend",
    name: /charge|payment|purchase|(?<![a-z])(?:pay|buy|refund|(?:place|submit|create)_(?:[a-z]+_)*order)(?![a-z])|^submit_to_website$/,
    args: (text: string) => text.includes("paid_api"),
  },
  {
    category: "destructive_fs",
    flag: "blockDestructiveFs",
    name: /delete_database|drop_table|rm_rf|^delete_file$/,
    args: (text: string) =>
      removesRecursively(text) || /drop\s+(table|schema|database)|truncate\s+table/.test(text),
  },
] as const satisfies {
  category: string;
  flag: keyof HitlPolicy;
  name: RegExp;
  args(text: string): boolean;
}[];

export type HitlActionCategory = (typeof rules)[number]["category"];

/** Every category that a call falls under, in the order of the rules. */
function classifyHitlAction(toolName: string, args: unknown): HitlActionCategory[] {
  const names = [toolName, inWords(toolName)].map((name) => name.toLowerCase());
  const written = [wordsOf(args), ...commandLinesOf(args)].join("\n");
  // What is quoted may be a command of its own, or a value whose ";" ends none, as where git gets a token.
  const asValues = written.replaceAll(quoted, (value) => value.replaceAll(/[;&|]/g, " "));
  // A shell drops quotes and joins continued lines.
  const text = [...new Set([written, asValues])]
    .join("\n")
    .replaceAll(/["']|\\\n/g, "")
    .toLowerCase();
  return rules
    .filter((rule) => names.some((name) => rule.name.test(name)) || rule.args(text))
    .map(({ category }) => category);
}

/**
 * Servers name a tool pay_invoice, pay-invoice or payInvoice. Their own name, which stands before it, is one word,
 * as that of a bank may begin with "Pay".
 */
const inWords = (toolName: string): string =>
  (toolName.split("__").at(-1) ?? "").replaceAll(/(?<=[a-z\d])(?=[A-Z])|[-.]/g, "_");

/** The category under which a policy holds a call. One that is let through hides no other. */
export function evaluateHitlPolicy(
  toolName: string,
  args: unknown,
  policy = defaultHitlPolicy,
): HitlActionCategory | undefined {
  if (!policy.enabled) return undefined;
  const categories = classifyHitlAction(toolName, args);
  return rules.find((rule) => policy[rule.flag] && categories.includes(rule.category))?.category;
}

/**
 * Options may stand between the two words, with blanks in their values: "git -C my app push". One
 * pattern for both would take minutes for a long line that names git often.
 */
function pushesToGit(text: string): boolean {
  const commands = text.replaceAll(/\bgit(\.exe)?\s+/g, "git ").split(/[;&|]|\n(?!push\b)/);
  return commands.some((command) => {
    const [, rest = ""] = /\bgit (?=-|(?:(?:subtree|lfs)\s+)?push\b)([^]*)/.exec(command) ?? [];
    return /(^|\s)push\b/.test(rest);
  });
}

/** Keys and values in a row, without the escapes of JSON, which would hide a line break. */
function wordsOf(value: unknown): string {
  if (Array.isArray(value)) return value.map(wordsOf).join(" ");
  if (typeof value === "object" && value !== null) return wordsOf(Object.entries(value));
  return typeof value === "string" ? value : "";
}

/** Each text of a call before each of its lists: tools name a program and its arguments freely. */
function commandLinesOf(value: unknown): string[] {
  if (typeof value !== "object" || value === null) return [];
  const fields: unknown[] = Object.values(value);
  const lines = fields
    .filter((field) => Array.isArray(field))
    .flatMap((list) =>
      fields
        .filter((field) => typeof field === "string")
        .map((program) => `${program} ${wordsOf(list)}`),
    );
  return [...lines, ...fields.flatMap(commandLinesOf)];
}

function removesRecursively(text: string): boolean {
  for (const command of text.split(/[;&|\n]/))
    if (/(^|\s)((\/\w)*\/s|-r(e\w*)?)(?!\w)/.test(windowsRemoval.exec(command)?.[1] ?? ""))
      return true;
  return [...text.matchAll(removal)].some(([, list = ""]) => {
    const options = list.split(/\s+/).filter((word) => word.startsWith("-"));
    const letters = options.filter((option) => !option.startsWith("--")).join("");
    const isForced = letters.includes("f") || options.includes("--force");
    return options.includes("--recursive") || (letters.includes("r") && isForced);
  });
}
