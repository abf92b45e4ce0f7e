import { useStore } from "jotai";
import { useMemo, useState } from "react";
import { mergeTexts } from "#bridge/shared/merge-texts.ts";
import { deepEqual } from "#bridge/shared/state/transition.ts";
import { useOpenings } from "#ui/kit/use-openings.ts";
import { begunFieldAtom } from "#ui/base/state/begun.ts";
import { changedFields } from "./changed-fields.ts";

interface DraftOptions<Draft> {
  /** What the user has entered for something new is kept under this name, until `forget` is called. */
  keptAs?: string | null | undefined;
  /** With another one the form starts anew: it is no longer about the same thing. */
  subject?: unknown;
  /** The field for a long text: what others write into it meanwhile stays beside what the user types. */
  text?: keyof Draft;
}

/**
 * The form of a dialog. It starts from `source` at every opening. When the source changes while the
 * dialog is open, as another window, a phone or the agent may do, the fields follow it in which the user
 * has not typed.
 */
export function useDraft<Draft extends object>(
  source: Draft,
  isOpen: boolean,
  { keptAs, subject, text }: DraftOptions<Draft> = {},
) {
  const opening = useOpenings(isOpen);
  const store = useStore();
  const kept = useMemo(() => keptAs && begunFieldAtom<Partial<Draft>>(keptAs), [keptAs]);
  const begin = () => ({
    opening,
    subject,
    source,
    draft: { ...source, ...(kept && store.get(kept)) },
  });
  const [state, setState] = useState(begin);
  if (isOpen && (state.opening !== opening || state.subject !== subject)) setState(begin());
  else if (isOpen && !deepEqual(state.source, source))
    setState({
      opening,
      subject,
      source,
      draft: { ...source, ...typedFields(state.source, state.draft, source, text) },
    });
  const change = (changes: Partial<Draft>) => {
    setState((last) => ({ ...last, draft: { ...last.draft, ...changes } }));
    if (kept) store.set(kept, { ...store.get(kept), ...changes });
  };
  const forget = () => {
    if (kept) store.set(kept, undefined);
  };
  return [state.draft, change, forget] as const;
}

function typedFields<Draft extends object>(
  opened: Draft,
  draft: Draft,
  now: Draft,
  text: keyof Draft | undefined,
): Partial<Draft> {
  const typed = changedFields(opened, draft);
  if (text === undefined || !(text in typed) || opened[text] === now[text]) return typed;
  const texts = [opened, draft, now].map((one) => `${String(one[text]).trimEnd()}\n`);
  const [before = "", mine = "", theirs = ""] = texts;
  const merged = mergeTexts(before, mine, theirs, { keepsBothAdditions: true });
  const whole = (merged ?? `${mine}\n${theirs}`).slice(0, -1);
  return { ...typed, [text]: withBlanksTyped(String(draft[text]), whole) };
}

/** The next word or line that the user types must not stick to his last one. */
function withBlanksTyped(typed: string, whole: string): string {
  const words = typed.trimEnd();
  const line = words.slice(words.lastIndexOf("\n") + 1);
  const blanks = typed.slice(words.length);
  const start = whole.lastIndexOf(line);
  const end = start + line.length;
  return start < 0 ? whole : whole.slice(0, end) + blanks + whole.slice(end);
}
