/*
 * Shows a long written answer beside code samples, in two panels that a divider resizes. The left
 * panel renders one Markdown text, and the right one stacks code blocks in several languages, two
 * of them inside collapsible parts. Nothing is fetched and the component holds no state of its
 * own.
 */
import { toast } from "sonner";
import { CodeBlock } from "../code-block.tsx";
import { Collapsible } from "../collapsible.tsx";
import { Markdown } from "../markdown.tsx";
import { ResizableDivider, ResizableGroup, ResizablePanel } from "../resizable.tsx";

/**
 * One text brings together headings, bold, a link, inline code, a bullet list nested in a numbered
 * one, a quote, a table, a fenced block and raw HTML. Backticks are escaped because a bare one
 * would end the template literal.
 */
const answer = `## Tide times on the front page

The tide comes from the **harbour gauge**. I read it once an hour and keep the last value when the gauge is down, as [its documentation](https://example.org/gauge) asks.

1. \`readGauge\` fetches the table
2. \`isNear\` marks the sessions
   - 45 minutes either side
   - never at night

> A session counts as high water when it starts near the peak.

| Session | Tide |
| --- | --- |
| 07:00 Early dip | Low 0.4 m |
| 13:00 Midday heat | High water 13:25 |

\`\`\`tsx
export function TideTable({ tides, sessions }: Props) {
  const high = tides.filter((t) => t.kind === "high");
  return sessions.map((s) => (
    <SessionRow key={s.id} session={s} highWater={isNear(s.start, high, 45)} />
  ));
}
\`\`\`

### What is left
Raw <b>HTML</b> stays text.`;

/**
 * Links are handed to a toast that names their address. Multi-line samples stand flush left, since
 * indentation inside a template literal would become part of the code shown; the Python sample
 * writes its line breaks as \n instead.
 */
export function Reading() {
  return (
    <ResizableGroup id="gallery-reading">
      <ResizablePanel id="text" minSize="20%">
        <div className="h-full overflow-y-auto p-4">
          <Markdown text={answer} onOpenLink={(url) => toast.info(`Opens ${url}`)} />
        </div>
      </ResizablePanel>
      <ResizableDivider />
      <ResizablePanel id="code" minSize="20%" collapsible>
        <div className="grid h-full content-start gap-4 overflow-y-auto p-4">
          <Collapsible title="SQL" defaultOpen>
            <CodeBlock
              language="sql"
              code={`create table tides (
  id bigint primary key, -- one row an hour
  height numeric not null default 0
);`}
            />
          </Collapsible>
          <Collapsible title="Shell and log">
            <CodeBlock language="shell" code="node scripts/read-gauge.mjs --station havneby" />
          </Collapsible>
          <CodeBlock
            language="json"
            code={`{ "station": "havneby", "minutes": 45, "live": true }`}
          />
          <CodeBlock language="css" code={`.tide > li { color: #0d4b50; padding: 4px 8px; }`} />
          <CodeBlock
            language="python"
            code={`def is_near(at, high):\n    """Minutes either side."""\n    return any(abs(t - at) < 45 for t in high)`}
          />
          <CodeBlock language="tidal" code="A language without a grammar" />
        </div>
      </ResizablePanel>
    </ResizableGroup>
  );
}
