/*
 * Shows a script that was run together with its output. The body is expected to be JSON with the
 * fields script and output; a body that does not parse is shown whole as output. Facts about the
 * run, such as its time and the path of the full output, come from the attributes instead. The
 * frame and header are drawn first, and the tabs inside parse the body.
 */
import { Braces, FolderOpen } from "lucide-react";
import { useMemo } from "react";
import { parseJson } from "#bridge/shared/json.ts";
import { ipcClient } from "#bridge/window/ipc-client.ts";
import { Badge } from "#ui/kit/badge.tsx";
import { Banner } from "#ui/kit/banner.tsx";
import { Button } from "#ui/kit/button.tsx";
import { CodeBlock } from "#ui/kit/code-block.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#ui/kit/tabs.tsx";
import { showError } from "#ui/base/toasts/toasts.tsx";
import { useTranslator } from "#ui/base/translations/translator.ts";
import { asRecord, asText } from "./json.ts";
import type { CardInput } from "./frame/card-input.ts";
import { ToolCardFact, ToolCardTitle } from "./frame/card-texts.tsx";
import { ToolCard, ToolCardBadge, ToolCardBody, ToolCardHeader } from "./frame/tool-card.tsx";
import { useFold } from "./frame/use-fold.ts";

export function ScriptCard({ properties, content }: CardInput) {
  const { t } = useTranslator("chat");
  // These are strings, so a time of "0" still counts as given and is shown, and truncated has to
  // be compared with "true".
  const { description, truncated, "execution-ms": ms, "full-output-path": outputPath } = properties;
  const fold = useFold();
  return (
    <ToolCard accentColor="amber" showAccent fold={fold} data-testid="velkrin-studio-script-card">
      <ToolCardHeader icon={<Braces />}>
        <ToolCardBadge>{t("transcript.cards.script")}</ToolCardBadge>
        <ToolCardTitle>{description || t("transcript.cards.ranScript")}</ToolCardTitle>
        <ToolCardFact>{ms && t("transcript.cards.ms", { ms })}</ToolCardFact>
        {truncated === "true" && <Badge variant="warn">{t("transcript.cards.truncated")}</Badge>}
      </ToolCardHeader>
      <ToolCardBody>
        <ScriptAndOutput body={content} outputPath={outputPath} />
      </ToolCardBody>
    </ToolCard>
  );
}

/** Returns null for a body that is not JSON. */
export function parseScriptBody(body: string): { script: string; output: string } | null {
  const parsed = parseJson(body);
  // Undefined alone marks a failed parse. JSON that lacks the two fields goes on, and asText
  // settles what stands in for them.
  if (parsed === undefined) return null;
  const { script, output } = asRecord(parsed);
  return { script: asText(script), output: asText(output) };
}

/**
 * Output made of blanks alone counts as none and brings up the notice in place of an empty block.
 * The button needs outputPath; nothing awaits its call, so a rejection is caught there and shown
 * as an error.
 */
function ScriptAndOutput({ body, outputPath }: { body: string; outputPath?: string }) {
  const { t } = useTranslator("chat");
  // The fallback keeps text that is not JSON readable: the body "done" gives an empty script and
  // the output "done". The empty script then removes its tab and makes output the default one.
  const { script, output } = useMemo(
    () => parseScriptBody(body) ?? { script: "", output: body },
    [body],
  );
  return (
    <Tabs defaultValue={script ? "script" : "output"} className="flex flex-col gap-2">
      <div className="flex items-center gap-2 border-b pl-1">
        <TabList className="flex-1 border-b-0">
          {script && <Tab value="script">{t("transcript.cards.script")}</Tab>}
          <Tab value="output">{t("transcript.cards.output")}</Tab>
        </TabList>
        {outputPath && (
          <Button
            variant="ghost"
            size="sm"
            onClick={() => void ipcClient.system.showItemInFolder(outputPath).catch(showError)}
          >
            <FolderOpen />
            {t("transcript.cards.openFullOutput")}
          </Button>
        )}
      </div>
      <TabPanel value="script">
        <CodeBlock language="js" code={script} />
      </TabPanel>
      <TabPanel value="output">
        {output.trim() ? (
          <CodeBlock language="text" code={output} />
        ) : (
          <Banner variant="warn">{t("transcript.cards.scriptProducedNoOutput")}</Banner>
        )}
      </TabPanel>
    </Tabs>
  );
}
