import { realpath } from "node:fs/promises";
import { extname, posix, win32 } from "node:path";
import type { ProblemReport } from "#bridge/contracts/misc.ts";
import { readTextForModel } from "#host/apps/files/bounded-reader.ts";

type TypeCheckProblem = ProblemReport["problems"][number];

export interface Diagnostic extends Omit<TypeCheckProblem, "snippet"> {
  absolutePath: string;
  isInApp: boolean;
}

const diagnosticLine = /^(?:(.+)\((\d+),(\d+)\): )?error TS(\d+):\s*(.*)$/;
const summaryLine = /^(Found \d+ errors?|Errors\s+Files$)/;
const windowsPath = /^([a-z]:[\\/]|\\\\)/i;

/** Reads the compiler's plain output. A diagnostic without a file is put on the configuration. */
export function parseTypeScriptDiagnostics(output: string, appPath: string, configPath: string) {
  const diagnostics: Diagnostic[] = [];
  const skipped: string[] = [];
  let open: Diagnostic | undefined;
  for (const text of output.split(/\r?\n/).filter((line) => line.trim())) {
    if (open && /^\s/.test(text)) {
      open.message += `\n${text.trimEnd()}`;
      continue;
    }
    const [, file = configPath, line = 1, column = 1, code, message = ""] =
      diagnosticLine.exec(text) ?? [];
    open = code
      ? {
          ...locate(file, appPath),
          line: Number(line),
          column: Number(column),
          message,
          code: Number(code),
        }
      : undefined;
    if (open) diagnostics.push(open);
    else if (!summaryLine.test(text)) skipped.push(text);
  }
  if (diagnostics.length > 0) return { diagnostics, skipped };
  throw new Error(
    skipped.length > 0
      ? `Unrecognized TypeScript diagnostic output: ${skipped[0]}`
      : "TypeScript exited with no parseable file diagnostics",
  );
}

function locate(file: string, appPath: string) {
  const paths = windowsPath.test(file) || windowsPath.test(appPath) ? win32 : posix;
  const absolutePath = paths.resolve(appPath, file);
  const inApp = paths.relative(appPath, absolutePath);
  const isInApp = inApp.split(paths.sep)[0] !== ".." && !paths.isAbsolute(inApp);
  return { file: (isInApp ? inApp : absolutePath).replaceAll("\\", "/"), absolutePath, isInApp };
}

/** With a broken configuration, the compiler may not have looked at the code at all. */
export function isConfigProblem({ file }: Diagnostic): boolean {
  return /(^|\/)tsconfig(\.[^/]+)?\.json$/i.test(file);
}

const svelteKitFile =
  /(^|\/)(?:\+(?:page|layout|server)(?:\.server)?|hooks\.(?:server|client))\.[jt]s$/;
const implicitAny = [7006, 7031];

/** SvelteKit itself gives the parameters in these files their types, of which the compiler alone knows nothing. */
export function isTypedBySvelteKit({ file, code }: Diagnostic): boolean {
  return implicitAny.includes(code) && svelteKitFile.test(file);
}

/** In characters, of a message and of a line. Both may hold a name without end, which no page can lay out. */
const longestText = 10_000;

export async function attachProblemSnippets(
  diagnostics: Diagnostic[],
  appPath: string,
): Promise<TypeCheckProblem[]> {
  const linesByPath = new Map<string, string[]>();
  const problems: TypeCheckProblem[] = [];
  for (const { absolutePath, isInApp, ...problem } of diagnostics) {
    if (await isDisguised(absolutePath)) problem.message = "A link to a file that is no code.";
    if (isInApp && !linesByPath.has(absolutePath))
      linesByPath.set(absolutePath, await readLines(appPath, absolutePath));
    problems.push({
      ...problem,
      message: problem.message.slice(0, longestText),
      snippet: snippetAt(linesByPath.get(absolutePath) ?? [], problem.line),
    });
  }
  return problems;
}

/**
 * A link can give any file, such as a private key, a name that the compiler reads, and its messages
 * quote what it does not understand.
 */
async function isDisguised(path: string): Promise<boolean> {
  return extname(await realpath(path).catch(() => path)) !== extname(path);
}

/** None for a link that leads out of the app. */
function readLines(rootPath: string, filePath: string): Promise<string[]> {
  return readTextForModel({ rootPath, filePath, displayPath: filePath }).then(
    (text) => text.split(/\r?\n/).map((line) => line.slice(0, longestText)),
    () => [],
  );
}

function snippetAt(lines: string[], line: number): string {
  if (lines[line - 1] === undefined) return "";
  const marked = `${lines[line - 1]} // <-- TypeScript compiler error here`;
  return [lines[line - 2], marked, lines[line]].join("\n").trim();
}
