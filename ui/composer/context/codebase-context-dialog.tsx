/*
 * Lets the user edit the glob patterns that decide which files of an app go along as context. The
 * dialog works out whether smart context applies, which picks the texts and whether the
 * auto-include list is shown. Each list is drawn by the same pattern component, which reads its
 * entries from the context paths hook and changes them by handing that hook a function from old to
 * new patterns. Text typed but not yet added lives in an atom for each app and list.
 */
import { Trash2 } from "lucide-react";
import { useAtom, useAtomValue, useStore } from "jotai";
import { type ReactNode, useMemo } from "react";
import { appFieldName } from "#bridge/contracts/chat.ts";
import { Button } from "#ui/kit/button.tsx";
import { cn } from "#ui/kit/cn.ts";
import { Dialog } from "#ui/kit/dialog.tsx";
import { IconButton } from "#ui/kit/icon-button.tsx";
import { TextField } from "#ui/kit/text-field.tsx";
import { useSettings } from "#ui/base/data/use-settings.ts";
import { begunFieldAtom } from "#ui/base/state/begun.ts";
import { selectedChatIdAtom } from "#ui/base/state/selection.ts";
import { useTokenCount } from "../tokens/use-token-count.ts";
import { InfoMark } from "#ui/shared/info-mark.tsx";
import { phrase, useTranslator } from "#ui/base/translations/translator.ts";
import { type ContextList, useContextPaths } from "./use-context-paths.ts";

interface CodebaseContextDialogProps {
  appId: number;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

export function CodebaseContextDialog({ appId, open, ...dialog }: CodebaseContextDialogProps) {
  const { t } = useTranslator("chat");
  // While there are no settings, `isSmart` is false and the texts for build mode are shown. With a
  // key present, smart context counts as on unless its setting is exactly false; undefined is on.
  const { settings } = useSettings();
  const { isLoading } = useContextPaths(appId, open);
  const chatId = useAtomValue(selectedChatIdAtom);
  // The chat id is handed over only while the dialog is open. A missing result counts as 0 tokens
  // below.
  const { result } = useTokenCount(open ? chatId : null);
  // Only the gateway chooses files.
  const isSmart =
    Boolean(settings?.providerSettings.auto?.apiKey) &&
    settings?.enableProSmartFilesContextMode !== false;
  // The agent is sent none of it.
  const tokens = result?.codebaseTokens ?? 0;
  // With 0 tokens the size is left empty, so the hint does not claim a codebase of size 0. Only
  // the hint without smart context uses it.
  const size = tokens > 0 ? t("composer.context.codebaseSize", { tokens }) : "";
  const hint = isSmart
    ? t("composer.context.withSmartContextVelkrinstudio")
    : t("composer.context.buildModeSendsAll", { size });
  return (
    <Dialog
      size="lg"
      title={t("composer.context.codebaseContext")}
      description={<>{t("composer.context.selectFilesUseAs", { hint })}</>}
      className="max-h-4/5"
      // Else it would grow while it fades in.
      open={open && !isLoading}
      {...dialog}
    >
      <PatternList
        appId={appId}
        list="contextPaths"
        empty={
          isSmart
            ? t("composer.context.velkrinstudioUseSmartContext")
            : t("composer.context.buildModeSendsEntire")
        }
      />
      <Section
        title={t("composer.context.excludePaths")}
        description={t("composer.context.filesExcludedFromContext")}
        hint={t("composer.context.excludePathsTakePrecedence")}
      >
        <PatternList appId={appId} list="excludePaths" />
      </Section>
      {isSmart && (
        <Section
          title={t("composer.context.smartContextAutoIncludes")}
          description={t("composer.context.filesAlwaysIncludedIn")}
          hint={t("composer.context.autoIncludeFilesAlways")}
        >
          <PatternList appId={appId} list="smartContextAutoIncludes" />
        </Section>
      )}
    </Dialog>
  );
}

/**
 * Heads the second and third list; the first has the title and description of the dialog for that.
 */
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

/**
 * Keyed by the list names, so a list finds its own texts. The `id` becomes part of the test ids,
 * as in "manual-context-files-input", and the labels are translated only when the field is drawn.
 */
const fields = {
  contextPaths: {
    id: "manual",
    label: phrase("chat:composer.context.includePattern"),
    placeholder: "src/**/*.tsx",
  },
  excludePaths: {
    id: "exclude",
    label: phrase("chat:composer.context.excludePattern"),
    placeholder: "node_modules/**/*",
  },
  smartContextAutoIncludes: {
    id: "auto-include",
    label: phrase("chat:composer.context.autoIncludePattern"),
    placeholder: "src/**/*.config.ts",
  },
};

/**
 * The field name holds both list and app, for example `pattern-excludePaths`, so text begun in one
 * list does not show up in another. The atom is memoized on the same two values.
 */
function PatternList({ appId, list, empty }: { appId: number; list: ContextList; empty?: string }) {
  const { t } = useTranslator("chat");
  const { lists, changePatterns } = useContextPaths(appId);
  const store = useStore();
  const begunAtom = useMemo(
    () => begunFieldAtom<string>(appFieldName(`pattern-${list}`, appId)),
    [appId, list],
  );
  const [text = "", setText] = useAtom(begunAtom);
  // Undefined until the lists are there, which is not the same as an empty list: the `empty` text
  // needs a length of 0.
  const entries = lists?.[list];
  const { id, label, placeholder } = fields[list];
  const excludes = list === "excludePaths";

  const add = async () => {
    // Emptied before the wait, so the next pattern can be typed while this one is being stored. A
    // blank or duplicate pattern is dropped here too, and the field stays empty.
    setText(undefined);
    const pattern = text.trim();
    if (pattern === "" || entries?.some(({ globPath }) => globPath === pattern)) return;
    // Works on the list it is given and not on `entries`, which may be undefined or older. The Set
    // keeps a pattern from appearing twice: ["a", "b"] plus "a" stays ["a", "b"].
    const change = (all: string[]) => [...new Set([...all, pattern])];
    const isStored = await changePatterns({ list, change });
    // A pattern that was not stored comes back as it was typed, spaces included, but only into an
    // empty field. The store is asked because `text` is still the value from before the wait, and
    // newer typing must not be overwritten.
    if (!isStored && !store.get(begunAtom)) setText(text);
  };
  // Filters by the pattern's text, so a pattern that is already gone leaves the list's content as
  // it is.
  const remove = (pattern: string) =>
    changePatterns({ list, change: (all) => all.filter((other) => other !== pattern) });

  return (
    <div className="flex flex-col gap-2">
      <form
        className="flex gap-2"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          void add();
        }}
      >
        <TextField
          mono
          aria-label={t(label)}
          data-testid={`${id}-context-files-input`}
          placeholder={placeholder}
          value={text}
          onValueChange={(value) => setText(value || undefined)}
        />
        <Button type="submit" data-testid={`${id}-context-files-add-button`}>
          {t("common:add")}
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
              {t("composer.context.filesTokens", { count: files, tokens })}
            </span>
          </span>
          <IconButton
            size="sm"
            label={t("composer.context.remove", { globPath })}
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
