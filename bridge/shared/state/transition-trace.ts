import type { DispatchContext, TransitionObserver } from "./dispatcher.ts";

/** One step of a machine, by the tags of what took part; never with any content. */
export interface TransitionTraceEntry extends Partial<DispatchContext> {
  at: number;
  sequence: number;
  machine: string;
  key?: string;
  from: unknown;
  event: unknown;
  to: unknown;
  commands: unknown[];
  ignoredReason?: string;
}

export interface TransitionTraceOptions<State, Event, Command> {
  /** Kept for each machine and key; default 100. */
  maxEntries?: number;
  describeState?(state: State): unknown;
  describeEvent?(event: Event): unknown;
  describeCommand?(command: Command): unknown;
  /** Events that are not worth an entry. */
  mute?(event: Event): boolean;
}

const maxEntriesTogether = 10_000;

const machines = new Set<string>();
const entriesByKey = new Map<string, TransitionTraceEntry[]>();
/** All entries, the oldest first, with the list that holds each. */
const allEntries = new Map<TransitionTraceEntry, string>();
let nextSequence = 0;

/** What the machines of this process did last; development builds offer it to developers. */
export const transitionTrace = {
  /** The machines in the order in which they first appeared. */
  index: (): string[] => [...machines],
  dump: (machine?: string): TransitionTraceEntry[] =>
    [...allEntries.keys()]
      .filter((entry) => machine === undefined || entry.machine === machine)
      .toSorted((a, b) => a.at - b.at || a.sequence - b.sequence),
};

/** Writes each step of one machine, or of its actor for `key`, to the trace. */
export function createTransitionTraceObserver<State, Event, Command>(
  machine: string,
  key?: string,
  options: TransitionTraceOptions<State, Event, Command> = {},
): TransitionObserver<State, Event, Command> {
  const {
    describeState = describe,
    describeEvent = describe,
    describeCommand = describe,
    mute,
  } = options;
  const maxEntries = Math.max(0, Math.trunc(options.maxEntries ?? 100));
  machines.add(machine);

  const record = (
    event: Event,
    step: Pick<TransitionTraceEntry, "from" | "to" | "commands" | "ignoredReason">,
    context?: DispatchContext,
  ): void => {
    if (mute?.(event)) return;
    const entry = {
      at: Date.now(),
      sequence: nextSequence++,
      machine,
      ...(key !== undefined && { key }),
      event: describeEvent(event),
      ...step,
      ...context,
    };
    store(entry, maxEntries);
  };
  return {
    onTransitionApplied: ({ previous, event, state, commands, dispatchContext }) =>
      record(
        event,
        {
          from: describeState(previous),
          to: describeState(state),
          commands: commands.map((command) => describeCommand(command)),
        },
        dispatchContext,
      ),
    onEventIgnored: ({ state, event, reason, dispatchContext }) => {
      const description = describeState(state);
      record(
        event,
        { from: description, to: description, commands: [], ignoredReason: reason },
        dispatchContext,
      );
    },
  };
}

function store(entry: TransitionTraceEntry, maxEntries: number): void {
  if (maxEntries === 0) return;
  const listKey = JSON.stringify([entry.machine, entry.key]);
  const list = entriesByKey.get(listKey) ?? [];
  entriesByKey.set(listKey, list);
  list.push(entry);
  allEntries.set(entry, listKey);
  for (const surplus of list.splice(0, list.length - maxEntries)) allEntries.delete(surplus);
  if (allEntries.size > maxEntriesTogether) dropOldest();
}

function dropOldest(): void {
  for (const [oldest, listKey] of allEntries) {
    allEntries.delete(oldest);
    const list = entriesByKey.get(listKey);
    list?.shift();
    if (list?.length === 0) entriesByKey.delete(listKey);
    return;
  }
}

/** Only tags: contents may be long, or secret. */
function describe(value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value;
  const { type, status } = value as { type?: unknown; status?: unknown };
  if (typeof type === "string") return type;
  if (typeof status === "string") return status;
  return "[redacted untagged object]";
}
