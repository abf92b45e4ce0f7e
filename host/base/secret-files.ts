import { createHash, randomBytes } from "node:crypto";
import { validationError } from "#bridge/shared/errors.ts";

export const redacted = "[redacted]";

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
const assignmentInComment = /^(\s*#[\s#]*(?:export[ \t]+)?[\w.-]+[ \t]*=[ \t]*)(\S.*)/;

/** `.env`, `.envrc`, and what people call others and copies of it: `.env.local`, `.env_old`, `.env~`. */
const dotenvName = /^\.env(rc|[^a-z/][^/]*)?$/i;

/** `.env.example` and the like are for everybody to copy, and say which values a project needs. */
const exampleName =
  /^\.(env|dev\.vars)([._-].+)?[._-](example|sample|template|dist|defaults?)$|^(example|sample|template)\.env$/i;

export const isDotenvName = (name: string): boolean => dotenvName.test(name);

/** Returns what a model is shown in the place of a value. */
type Hide = (value: string) => string;

/** The names of the files that hold secrets, with what a model may see of their texts. */
const secretFiles: [name: RegExp, mask: (text: string, hide: Hide) => string][] = [
  [dotenvName, redactAssignments],
  [/\.(env|tfvars)$|^\.dev\.vars(\.[^/]+)?$/i, redactAssignments],
  [/^(key(store)?\.properties|kubeconfig(\.ya?ml)?)$/i, redactAssignments],
  [
    /^\.(npmrc|yarnrc|yarnrc\.yml|pypirc|netrc|pgpass|my\.cnf|htpasswd|git-credentials|s3cfg|vault-token|sentryclirc|terraformrc)$/i,
    redactAssignments,
  ],
  [/^(credentials|(credentials|secrets?)\.(ya?ml|toml))$/i, redactAssignments],
  // With their folder: an address may hold a password.
  [
    /^(\.(aws|docker|git|kube)\/config(\.json)?|gh\/hosts\.yml|glab-cli\/config\.yml)$/i,
    redactAssignments,
  ],
  [/^\.(bash|zsh|fish|python|mysql|psql|sqlite)_history$/i, () => redacted],
  [/\.(key|pem|p12|pfx|jks)$/i, () => redacted],
  [
    /^(client_?secrets?|\.?(application_default_)?credentials|secrets|local\.settings).*\.json$/i,
    redactJson,
  ],
  // Editors that upload a site to its server keep the password there. Their folder may get another name.
  [/^(sftp(-config)?\.json|\.ftpconfig)$/i, redactJson],
  [/\.tfstate$/i, redactJson],
  // A program that has signed in to Google keeps this beside its `credentials.json`. Others describe a token so.
  [
    /^(token|\.clasprc)\.json$/,
    (text, hide) => (text.includes('"refresh_token"') ? redactJson(text, hide) : text),
  ],
];

/** A key stands in files of any name, such as the one of a service account. */
const privateKey = /-----BEGIN ([A-Z\d ]*PRIVATE KEY[A-Z ]*)-----[^]*?(?:-----END \1-----|$)/g;
export const privateKeyMark = "PRIVATE KEY-----";

/** Else than in "sk_live_xxxx", by which a text shows the form of a key. */
const ofKey = "x{0,3}[A-Za-wyz0-9]";

/**
 * Keys that say by their first letters that nobody else may have them, as git searches. Those for the pages of a
 * site, such as "pk_live_", are none, nor are "task-or-project-selector" and "sk-proj-your-key-here".
 */
export const secretKeyPattern = `(^|[^A-Za-z0-9_-])(${[
  `(sk|rk)_live_${ofKey}[A-Za-z0-9]{15}`,
  `sk-(ant|or|proj|svcacct)-${ofKey}[A-Za-z0-9_-]{39}`,
  `(gh[opsru]|github_pat)_${ofKey}[A-Za-z0-9_]{29}`,
  `(glpat|xox[abprs])-${ofKey}[A-Za-z0-9-]{15}`,
  `(sb_secret|whsec)_${ofKey}[A-Za-z0-9_-]{15}`,
  "AKIA[A-Z0-9]{16}",
  "SG[.][A-Za-z0-9_-]{16,}[.][A-Za-z0-9_-]{16}",
].join("|")})`;

/** What people and editors add to the name of a copy. */
const copyEnding = /(?:~|[._-](?:backup|bak|copy|old|orig|save))$/i;

const findMask = (path: string) => {
  const segments = path
    .replace(/^attachments:/, "")
    .replace(copyEnding, "")
    .split(/[\\/]/);
  if (exampleName.test(segments.at(-1) ?? "")) return undefined;
  const names = [1, 2].map((count) => segments.slice(-count).join("/"));
  return secretFiles.find(([pattern]) => names.some((name) => pattern.test(name)))?.[1];
};

/** Whether a path names a file that holds secrets. */
export const isSecretPath = (path: string): boolean => findMask(path) !== undefined;

/**
 * A text as a model may see it: what a model reads leaves this machine. `paths` are the names of the
 * file; a link has its own and that of its target.
 */
export const maskSecrets = (text: string, ...paths: string[]): string =>
  maskBy(markOf, text, paths);

/** What stands in the place of each mark of such a text; undefined where two values have the same one. */
export function findHiddenValues(text: string, path: string): Map<string, string | undefined> {
  const values = new Map<string, string | undefined>();
  const note = (value: string) => {
    const mark = markOf(value);
    values.set(mark, !values.has(mark) || values.get(mark) === value ? value : undefined);
    return mark;
  };
  maskBy(note, text, [path]);
  return values;
}

function maskBy(mark: (value: string) => string, text: string, paths: string[]): string {
  // Quotes stay in sight: an edit may add or change them.
  const hide = (part: string) =>
    part.replace(
      /^(["'`]?)(.*?)(["'`]?)$/s,
      (_all, open: string, value: string, close: string) => open + (value && mark(value)) + close,
    );
  const mask = paths.map(findMask).find(Boolean);
  return mask ? mask(text, hide) : text.replace(privateKey, (lines) => hideLines(lines, hide));
}

/** The passwords within addresses, such as that of a database, and a GitHub token in place of a user. */
const passwordInAddress =
  /(?<=\b[a-z][\w+.-]*:\/\/[^\s:/@"'`]*:)[^\s/"'`]+(?=@)|(?<=:\/\/)(?:gh[a-z]|github_pat)_\w+(?=@)/gi;

/** Hides the passwords of addresses, and the given secrets, in what a program has printed. */
export const maskPrinted = (text: string, secrets: readonly string[] = []): string =>
  secrets
    .toSorted((a, b) => b.length - a.length)
    .reduce((masked, secret) => masked.replaceAll(secret, redacted), text)
    .replace(passwordInAddress, redacted);

/** Most keys are long words of letters and digits. */
const isPastedKey = (word: string) => /\d/.test(word) && /[a-z]/i.test(word);

/** Programs also print a part of a value, or write its other signs in another way: the path of a webhook's address. */
export const findPastedKeys = (text: string): string[] =>
  (text.match(/[a-z\d]{16,}/gi) ?? []).filter(isPastedKey);

/** Hides a key that the user has written into a text. */
export const maskPastedKeys = (text: string): string =>
  maskPrinted(text).replace(/[\w+/=.-]*?([a-z\d]{16,})[\w+/=.-]*/gi, (word, run: string) =>
    isPastedKey(run) ? redacted : word,
  );

/** Says why a model must not write a text: it would replace the values that are hidden from it. */
export function describeHiddenValues(path: string, text: string): string | undefined {
  if (!isSecretPath(path) || !text.replaceAll(hiddenName, "").includes(redacted)) return undefined;
  return `${path} would hold ${redacted} as a value, so it was not written. That only stands for what is hidden from you. Copy or edit the file that has the value, or write a new one.`;
}

const hideLines = (text: string, hide: Hide) => text.replace(/[^\r\n]+/g, hide);

/** Keeps the keys. An edited text has marks for numbers, too. */
function redactJson(text: string, hide: Hide): string {
  return text.replace(
    /\[redacted-\w+\]|("(?:\\.|[^"\\])*")(\s*:)?|[^\s"{}[\],:]+/g,
    (value, _text, colon?: string) => (colon ? value : hide(value)),
  );
}

/** Keeps keys, comments and line breaks. A line that is neither may be part of a secret too. */
function redactAssignments(text: string, hide: Hide): string {
  const redactComment = (part: string) =>
    part.replace(assignmentInComment, (_all, head: string, value: string) => head + hide(value));
  return text.replace(statement, (whole, head?: string, value = "", tail = "") => {
    if (head === undefined) return /^\s*(#|$)/.test(whole) ? redactComment(whole) : hide(whole);
    return head + hideLines(value, hide) + redactComment(tail);
  });
}

const salt = randomBytes(16);

/**
 * The mark of each value has a name, by which an edit says which it means. It stays the same when the lines
 * change their order, and tells nothing of the value. It is within the mark, so that no edit can leave it behind.
 */
const markOf = (value: string) =>
  ownMark.test(value)
    ? value
    : `[redacted-${createHash("sha256").update(salt).update(value).digest("hex").slice(0, 6)}]`;

/** A text may be on its way to a model through several functions that hide what they find. */
const ownMark = /^\[redacted-[\da-f]{6}\]$/;

export const hiddenName = /(?<=\[redacted)-[\da-f]{6}(?=\])/g;

/**
 * Refuses a name under which a model would be shown the secrets of a file, or of one in a folder such as
 * `.docker`.
 */
export function assertStaysSecret(from: string, to: string): void {
  const files = ["", "/config", "/config.json", "/config.yml", "/hosts.yml"];
  if (files.some((file) => isSecretPath(from + file) && !isSecretPath(to + file)))
    throw validationError(
      `${to} would show the secrets of ${from}. Choose a name that ends like it`,
    );
}
