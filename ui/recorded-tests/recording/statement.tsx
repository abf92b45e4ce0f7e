import { unsureNote } from "#bridge/shared/recorder/statements.ts";

const token = /("(?:[^"\\]|\\.)*"|\b(?:await|page)\b)/;

function colorOf(text: string): string {
  if (text.startsWith('"')) return "text-code-str";
  return text === "await" ? "text-code-key" : "text-code-const";
}

/** One generated line of Playwright code, with its strings, `await` and `page` in colour. */
export function Statement({ code }: { code: string }) {
  // What could not be recorded stands there as a comment.
  if (code.startsWith("//")) return <span className="text-warn">{code}</span>;
  if (code.endsWith(unsureNote)) {
    return (
      <>
        <Statement code={code.slice(0, -unsureNote.length)} />
        <span className="text-warn">{unsureNote}</span>
      </>
    );
  }
  // Splitting at a captured pattern puts the matches at the odd positions.
  return code.split(token).map((text, index) =>
    index % 2 === 0 ? (
      text
    ) : (
      <span key={index} className={colorOf(text)}>
        {text}
      </span>
    ),
  );
}
