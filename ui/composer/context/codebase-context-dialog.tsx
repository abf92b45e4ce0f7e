import { Trash2 } from "lucide-react";
import { useAtomValue } from "jotai";
import { type ReactNode, useState } from "react";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Dialog } from "#ui/kit/dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useTokenCount } from "../tokens/use-token-count.ts";
import { InfoMark } from "#ui/shared/info-mark.tsx";
import { type ContextList, useContextPaths } from "./use-context-paths.ts";

interface CodebaseContextDialogProps {
  appId: number;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

export function CodebaseContextDialog({ appId, ...dialog }: CodebaseContextDialogProps) {
  const { settings } = useSettings();
  const { result } = useTokenCount(useAtomValue(selectedChatIdAtom));
  // Only the gateway chooses files.
  const isSmart =
    Boolean(settings?.providerSettings.auto?.apiKey) &&
    settings?.enableProSmartFilesContextMode !== false;
  const size = result ? `: about ${result.codebaseTokens.toLocaleString()} tokens now` : "";
  const hint = isSmart
    ? "With Smart Context, VelkrinStudio uses the most relevant files as context."
    : `Build mode sends all of these files with each message${size}. Agent mode reads only what it needs.`;
  return (
    <Dialog
      size="lg"
      title="Codebase Context"
      description={<>Select the files to use as context. {hint}</>}
      className="max-h-4/5"
      {...dialog}
    >
      <PatternList
        appId={appId}
        list="contextPaths"
        empty={
          isSmart
            ? "VelkrinStudio will use Smart Context to automatically find the most relevant files to use as context."
            : "Build mode sends the entire codebase."
        }
      />
      <Section
        title="Exclude Paths"
        description="These files will be excluded from the context."
        hint="Exclude paths take precedence - files that match both include and exclude patterns will be excluded."
      >
        <PatternList appId={appId} list="excludePaths" />
      </Section>
      {isSmart && (
        <Section
          title="Smart Context Auto-includes"
          description="These files will always be included in the context."
          hint="Auto-include files are always included in the context in addition to the files selected as relevant by Smart Context."
        >
          <PatternList appId={appId} list="smartContextAutoIncludes" />
        </Section>
      )}
    </Dialog>
  );
}

function Section(props: { title: string; description: string; hint: string; children: ReactNode }) {
  return (
    <section className="mt-4 border-t pt-3">
      <h3 className="font-semibold">{props.title}</h3>
      <p className="mb-2 text-2">
        {props.description} <InfoMark text={props.hint} />
      </p>
      {props.children}
    </section>
  );
}

const fields = {
  contextPaths: { id: "manual", label: "Include pattern", placeholder: "src/**/*.tsx" },
  excludePaths: { id: "exclude", label: "Exclude pattern", placeholder: "node_modules/**/*" },
  smartContextAutoIncludes: {
    id: "auto-include",
    label: "Auto-include pattern",
    placeholder: "src/**/*.config.ts",
  },
};

function PatternList({ appId, list, empty }: { appId: number; list: ContextList; empty?: string }) {
  const { lists, changePatterns } = useContextPaths(appId);
  const [text, setText] = useState("");
  const entries = lists?.[list];
  const { id, label, placeholder } = fields[list];
  const excludes = list === "excludePaths";

  const add = async () => {
    setText("");
    if (text.trim() === "" || entries?.some(({ globPath }) => globPath === text)) return;
    const isStored = await changePatterns({ list, change: (all) => [...new Set([...all, text])] });
    if (!isStored) setText((current) => current || text);
  };
  const remove = (pattern: string) =>
    changePatterns({ list, change: (all) => all.filter((other) => other !== pattern) });

  return (
    <div className="flex flex-col gap-2">
      <form
        className="flex gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          void add();
        }}
      >
        <TextField
          mono
          aria-label={label}
          data-testid={`${id}-context-files-input`}
          placeholder={placeholder}
          value={text}
          onValueChange={setText}
        />
        <Button type="submit" data-testid={`${id}-context-files-add-button`}>
          Add
        </Button>
      </form>
      {entries?.map(({ globPath, files, tokens }) => (
        <div
          key={globPath}
          className={cn(
            "flex h-tall items-center gap-2 rounded-2 border pr-2 pl-2.5",
            excludes && "border-danger-line",
          )}
        >
          <span className="min-w-0 flex-1 *:block *:truncate">
            <code title={globPath} className={cn("text-code", excludes && "text-danger")}>
              {globPath}
            </code>
            <span className="text-micro text-3">
              {files} files, ~{tokens} tokens
            </span>
          </span>
          <IconButton
            size="sm"
            label={`Remove ${globPath}`}
            data-testid={`${id}-context-files-remove-button`}
            onClick={() => void remove(globPath)}
          >
            <Trash2 />
          </IconButton>
        </div>
      ))}
      {empty && entries?.length === 0 && (
        <p className="rounded-2 border border-dashed border-line-2 p-3 text-small text-2">
          {empty}
        </p>
      )}
    </div>
  );
}
