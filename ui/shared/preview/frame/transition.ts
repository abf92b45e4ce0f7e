/*
 * Decides what each event does to the preview frame of one app. An event is looked up in a table
 * by its type, and its handler returns the next state with commands for the page, or a reason why
 * the event is ignored. Nothing is sent from here: the controller stores the state and then runs
 * the commands. The state leads to a new frame by a higher `iframeEpoch`, whereas a command
 * reaches the page that is already there, so the handlers mostly choose between these two ways.
 */
import type { MessageOfType } from "#bridge/shared/preview-page/messages.ts";
import {
  appliedTransition,
  changeOrIgnore,
  ignoredTransition,
  type TransitionResult,
} from "#bridge/shared/state/transition.ts";
import {
  isSameOrigin,
  type PreviewError,
  type PreviewIframeCommand as Command,
  type PreviewIframeEvent as Event,
  type PreviewIframeState as State,
} from "./state.ts";

type Result = TransitionResult<State, Command>;

/** As many entries as a chat tab can remember. */
const maxHistory = 100;

/** A new page has to announce again what it can do. */
const newPage = {
  isListening: false,
  takesUpdates: false,
  awaitsUpdate: false,
  selectorReady: false,
  picking: false,
};

const restoreOverlays: Command = { type: "restore-overlays" };
const stopPicking: Command[] = [
  { type: "cleanup-all-text-editing" },
  { type: "deactivate-velkrin-studio-component-selector" },
];

/**
 * The type demands a handler for each event, so a new event does not compile without one. Some
 * entries name functions declared further down; this works because function declarations are
 * hoisted, and would fail at loading with `const` functions.
 */
const transitions: {
  [Type in Event["type"]]: (state: State, event: MessageOfType<Event, Type>) => Result;
} = {
  RESTORE_PRESENTATION(state, event) {
    const history = event.history.slice(0, maxHistory);
    // Position 9 of two entries becomes 1, and a negative one becomes 0. An empty history also
    // gives 0, where no entry is found and `currentUrl` becomes null.
    const position = Math.max(0, Math.min(event.position, history.length - 1));
    const currentUrl = history[position] ?? null;
    const restored = {
      ...newPage,
      history,
      position,
      currentUrl,
      preserveHistoryOnNextReplacement: event.preserveHistoryOnNextReplacement === true,
    };
    // Without an address there is nothing to navigate to, so a new frame is asked for.
    if (!currentUrl)
      return change(state, {
        ...restored,
        currentUrlSource: "none",
        iframeEpoch: state.iframeEpoch + 1,
      });
    return change(state, { ...restored, currentUrlSource: event.source ?? "app" }, [
      { type: "navigate", payload: { url: currentUrl } },
    ]);
  },

  APP_URL_CHANGED(state, { url }) {
    if (!url) return ignoredTransition(state, "empty-url");
    // The same server announced again must not cost the user his history. Another port is another
    // origin, and its history starts afresh.
    if (state.currentUrl && isSameOrigin(state.currentUrl, url))
      return ignoredTransition(state, "already-current-app-url");
    return change(state, {
      history: [url],
      position: 0,
      currentUrl: url,
      currentUrlSource: "none",
    });
  },

  NAVIGATE(state, { url }) {
    if (!url) return ignoredTransition(state, "empty-url");
    return steer({ ...state, ...pushed(state, url) }, { url });
  },

  NAVIGATED_IN_APP(former, event) {
    const { url } = event;
    if (!url) return ignoredTransition(former, "empty-url");
    // A load of the address that the panel has just chosen is reported, too, and must not add a
    // second entry. `pushState` is exempt, since it adds an entry even for the same address.
    if (event.kind !== "pushState" && url === former.currentUrl)
      return ignoredTransition(former, "already-current-url");
    // Host, query and hash do not count. Without a current address the right side is undefined, so
    // it is another page.
    const isSamePage = URL.parse(url)?.pathname === URL.parse(former.currentUrl ?? "")?.pathname;
    // The error of a page would cover the controls of the next one.
    const leavesError =
      event.kind !== "documentLoad" && former.error?.source === "preview-app" && !isSamePage;
    const state = leavesError ? withoutError(former) : former;
    const effect = event.kind === "documentLoad" ? event.historyEffect : event.kind;
    // A page that adds "#/" or a query to its address is still the one that the user has chosen.
    const isChosen = isSamePage && former.currentUrlSource === "velkrin-studio";
    const shown = {
      currentUrl: url,
      currentUrlSource: isChosen ? "velkrin-studio" : "app",
    } as const;
    // The page has moved by itself, so `pushed` records the address and no command is sent back to
    // it.
    if (effect === "push" || effect === "pushState")
      return change(state, { ...shown, ...pushed(state, url) });
    // Replaces the current entry: [/, /a] at position 1 becomes [/, /login] after a redirect. In
    // an empty history the address becomes the first entry.
    if (effect !== "traverse")
      return change(state, { ...shown, history: state.history.toSpliced(state.position, 1, url) });
    // The browser moved within its own history, so the entries stay and the position follows. An
    // address that is not among them gives no position to go to.
    const position = state.history.indexOf(url);
    if (position < 0) return ignoredTransition(state, "unknown-history-entry");
    return change(state, { ...shown, position });
  },

  PAGE_BEGAN: (state, { otherSite }) =>
    state.otherSite === otherSite
      ? ignoredTransition(state, "same-site")
      : change(state, { otherSite }),

  GO_BACK: (state) => moveTo(state, state.position - 1, "backward"),
  GO_FORWARD: (state) => moveTo(state, state.position + 1, "forward"),

  // Emptying `currentUrl` matters: otherwise the restarted app's address would be ignored as the
  // current one if its port is the same. The epoch stays as it is.
  RUNTIME_RESTARTED: (state) =>
    changeOrIgnore("already-runtime-reset", state, {
      ...newPage,
      keepsFields: true,
      history: [],
      position: 0,
      currentUrl: null,
      currentUrlSource: "none",
    }),

  RELOAD_REQUESTED: reload,
  // A page that takes updates keeps its frame, and the wait is noted in case it gets stuck before
  // confirming. Others get a new frame at once.
  APP_UPDATED: (state) =>
    state.takesUpdates
      ? changeOrIgnore("page-takes-updates", state, { awaitsUpdate: true })
      : reloadForChange(state),
  // Here no update was sent to the page, so there is none to wait for.
  APP_CHANGED: (state) =>
    state.takesUpdates ? ignoredTransition(state, "page-takes-updates") : reloadForChange(state),
  EDITS_ENDED: reloadForChange,
  APP_RENEWED: (state) => changeOrIgnore("already-renewed", state, { keepsFields: true }),
  // Says both that the page can take updates and that it has taken the last one. An error of the
  // page itself is outdated by that; errors from other sources stay.
  PAGE_TAKES_UPDATES: (state) =>
    change(state.error?.source === "preview-app" ? withoutError(state) : state, {
      takesUpdates: true,
      awaitsUpdate: false,
      keepsFields: false,
    }),
  // Loads nothing yet. The next change finds `takesUpdates` false and then opens a new frame.
  PAGE_NEEDS_RELOAD: (state) =>
    changeOrIgnore("already-needs-reload", state, { takesUpdates: false }),

  IFRAME_REPLACED(state) {
    const replaced = { ...newPage, keepsFields: true };
    // The flag serves for one replacement. A restored history [/a, /b] survives the first new
    // frame, and the next one leaves only the current entry.
    if (state.preserveHistoryOnNextReplacement)
      return change(state, { ...replaced, preserveHistoryOnNextReplacement: false });
    const history = state.currentUrl ? [state.currentUrl] : [];
    // Reports a frame that has already been replaced, so the epoch must not grow: that would call
    // for yet another one.
    return changeOrIgnore("already-replaced", state, { ...replaced, history, position: 0 });
  },

  IFRAME_ERROR(state, { message, source }) {
    if (source !== "stuck-page") return showError(state, { message, source });
    // A page in an endless loop takes no update. The one that it has missed may end the loop.
    if (state.awaitsUpdate) return reload(state);
    // With both flags false, the next address or the next change of the app opens a new frame
    // instead of relying on a page that hangs.
    return changeOrIgnore("same-preview-error", state, {
      error: { message, source },
      isListening: false,
      takesUpdates: false,
    });
  },
  APP_ERROR: (state, { message }) => showError(state, { message, source: "velkrin-studio-app" }),
  // A sync error may replace only another of its kind. Other errors go straight to `showError` and
  // take the place of whatever is shown.
  SYNC_ERROR: (state, { message }) =>
    state.error && state.error.source !== "velkrin-studio-sync"
      ? ignoredTransition(state, "higher-priority-error")
      : showError(state, { message, source: "velkrin-studio-sync" }),
  SYNC_RECOVERED: (state) => clearErrorOf(state, "velkrin-studio-sync"),
  PAGE_RECOVERED: (state) => clearErrorOf(state, "stuck-page"),
  // `isListening` has to follow `newPage`, which sets it to false. The fields have been handed
  // over by now, so the flag for them ends here.
  IFRAME_LOADED: (state) =>
    change(withoutError(state), { ...newPage, isListening: true, keepsFields: false }),
  // `keepsFields` is left as it was, because a page without our scripts can't take the fields.
  // They wait for the next page.
  SILENT_PAGE_LOADED: (state) => change(withoutError(state), newPage),
  APP_ERROR_CLEARED: clearError,
  DISMISS: clearError,

  // Selector and restore can come in either order, and whichever is second issues the command.
  // `restoreQueued` stays true until SELECTION_RESTORED, which the manager sends after posting;
  // without a page it remains queued.
  SELECTOR_READY: (state) =>
    state.selectorReady
      ? ignoredTransition(state, "already-selector-ready")
      : change(state, { selectorReady: true }, state.restoreQueued ? [restoreOverlays] : []),

  PICKER_TOGGLED(state) {
    if (!state.selectorReady) return ignoredTransition(state, "picker-not-ready");
    if (state.picking) return change(state, { picking: false }, stopPicking);
    return change(state, { picking: true }, [
      { type: "activate-velkrin-studio-component-selector" },
    ]);
  },

  PICKER_DEACTIVATED: (state) =>
    state.picking
      ? change(state, { picking: false }, stopPicking)
      : ignoredTransition(state, "picker-already-inactive"),

  SELECTION_RESTORE_QUEUED: (state) =>
    state.restoreQueued
      ? ignoredTransition(state, "restore-already-queued")
      : change(state, { restoreQueued: true }, state.selectorReady ? [restoreOverlays] : []),

  SELECTION_RESTORED: (state) =>
    changeOrIgnore("restore-not-queued", state, { restoreQueued: false }),
};

export function transitionPreviewIframe(state: State, event: Event): Result {
  // The table pairs each type with its own event, but TypeScript does not carry this over to a
  // lookup by a union type, hence the cast.
  return (transitions[event.type] as (state: State, event: Event) => Result)(state, event);
}

function change(state: State, fields: Partial<State>, commands: Command[] = []): Result {
  return appliedTransition({ ...state, ...fields }, commands);
}

/**
 * History and current address survive, so the new frame opens the same page.
 */
function reload(state: State): Result {
  return change(withoutError(state), {
    ...newPage,
    otherSite: null,
    iframeEpoch: state.iframeEpoch + 1,
    keepsFields: false,
  });
}

function reloadForChange(state: State): Result {
  // `reload` sets `keepsFields` to false, so it is set again afterwards. Only the state is taken
  // over, as a reload has no commands.
  return change(reload(state).state, { keepsFields: true });
}

/** Drops the entries ahead of the current one, and the oldest ones beyond the limit. */
function pushed({ history, position }: State, url: string): Pick<State, "history" | "position"> {
  // At position 0 of [/, /a, /b], adding "/c" gives [/, /c]. With 100 entries and the position at
  // the end, the oldest one goes and the position stays 99.
  const entries = [...history.slice(0, position + 1), url].slice(-maxHistory);
  return { history: entries, position: entries.length - 1 };
}

function moveTo(state: State, position: number, direction: "backward" | "forward"): Result {
  // Beyond either end the index finds nothing, so moving back from position 0 looks up -1 and is
  // ignored.
  const url = state.history[position];
  if (!url) return ignoredTransition(state, "history-boundary");
  return steer({ ...state, position }, { url, direction });
}

/** A page that can't listen yet, or no longer, would miss the address. A new frame opens it instead. */
function steer(state: State, payload: { url: string; direction?: "backward" | "forward" }): Result {
  // The address is stored before `reload`, because the new frame takes it from the state.
  const next: State = { ...state, currentUrl: payload.url, currentUrlSource: "velkrin-studio" };
  return state.isListening ? change(next, {}, [{ type: "navigate", payload }]) : reload(next);
}

function showError(state: State, error: PreviewError): Result {
  return changeOrIgnore("same-preview-error", state, { error });
}

function clearError(state: State): Result {
  return state.error
    ? appliedTransition(withoutError(state))
    : ignoredTransition(state, "no-preview-error");
}

/**
 * A recovery must not remove an error from another source that has taken the place of its own.
 */
function clearErrorOf(state: State, source: PreviewError["source"]): Result {
  return state.error?.source === source
    ? clearError(state)
    : ignoredTransition(state, "no-such-preview-error");
}

/**
 * Leaves the key out entirely. Merging fields in `change` can overwrite a key but not remove it.
 */
function withoutError({ error: _error, ...state }: State): State {
  return state;
}
