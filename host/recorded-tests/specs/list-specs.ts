import type { TestCaseListing, TestSpecListing } from "#bridge/contracts/tests.ts";
import { errorMessage } from "#bridge/shared/errors.ts";
import { createLogger } from "#host/base/logging.ts";
import { readProjectText } from "#host/base/project-folder.ts";
import { findFiles, specFolder } from "./paths.ts";

const log = createLogger("tests_handlers");

export async function listSpecs(appPath: string): Promise<TestSpecListing[]> {
  const files = await findFiles(appPath, `${specFolder}/**/*.spec.{ts,tsx,js,jsx}`);
  return Promise.all(
    files.map(async (file) => {
      const text = await readProjectText(appPath, file).catch((error: unknown) =>
        log.warn(`Failed to parse test cases in ${file}: ${errorMessage(error)}`),
      );
      return { file, tests: listSpecTestCases(text ?? "") };
    }),
  );
}

/** A pattern such as `/\/api\/*\/` may look like the beginning of a comment. */
const stringPatternOrComment =
  /(["'`])(?:\\.|(?!\1)[^\\\n])*\1?|(?<=[(,=:>]\s*)\/(?![/*])(?:\\.|\[(?:\\.|[^\]\\\n])*\]|[^/[\\\n])+\/|\/\/.*|\/\*[^]*?(?:\*\/|$)/g;
const testCall =
  /(?<![.\w$])(?:test|it)(?:\.(?:only|skip|fixme|fail))?\s*\(\s*(["'`])((?:\\.|(?!\1)[^\\\n])*)\1/g;

/** Reads the text and not its syntax, so that a spec with an error still lists its tests. */
function listSpecTestCases(text: string): TestCaseListing[] {
  const code = text.replace(stringPatternOrComment, (match, quote?: string) =>
    quote ? match : match.replaceAll(/[^\n]/g, ""),
  );
  return Array.from(code.matchAll(testCall), ({ 2: title = "", index }) => ({
    title: title.replaceAll(/\\(["'`\\])/g, "$1"),
    line: code.slice(0, index).split("\n").length,
  }));
}
