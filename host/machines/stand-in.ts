import { ignoredTransition } from "#bridge/shared/state/transition.ts";

/** Stands in for the work of a machine until that is built: every intent is refused. */
export const standIn = {
  transition: <State>(state: State) =>
    ignoredTransition(state, "This part of the application is not available yet"),
  createCommandRunner: () => async () => {},
};
