import { Banner } from "#ui/kit/banner.tsx";
import { CodeBlock } from "#ui/kit/code-block.tsx";

/** A note has a line about a statement, the statement, and a line that tells what to do with it. */
export function MigrationNotes({ notes }: { notes: string[] }) {
  return notes.map((note) => {
    const [about, ...lines] = note.split("\n");
    const advice = lines.pop();
    return (
      <Banner key={note} variant="warn" className="select-text">
        <p>{about}</p>
        {/* One may have added a thousand rows. In full, it would push all else out of sight. */}
        {lines.length > 0 && (
          <CodeBlock
            code={lines.join("\n")}
            language="sql"
            className="my-1.5 flex max-h-xs flex-col"
          />
        )}
        {advice && <p>{advice}</p>}
      </Banner>
    );
  });
}
