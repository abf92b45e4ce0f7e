/*
 * Connects a view to one remote actor: it subscribes to the actor's store, renders again when the
 * view changes, and returns the state with a way to dispatch.
 */
import { useCallback, useSyncExternalStore } from "react";
import type {
  WindowMachineDefinition,
  WindowMachineTypes,
} from "#bridge/shared/machines/window-machine.ts";
import type { DispatchOptions } from "./dispatch-envelope.ts";
import { useRemoteMachineManager } from "./remote-machine-provider.ts";

/** Follows one actor of the host while the view is mounted. */
export function useRemoteActor<T extends WindowMachineTypes, Projection = T["snapshot"]>(
  definition: WindowMachineDefinition<T>,
  key: T["key"],
  project?: (state: T["snapshot"]) => Projection,
) {
  const store = useRemoteMachineManager().actor(definition, key);
  // Kept stable per store, since React subscribes anew whenever this function changes.
  const subscribe = useCallback((listener: () => void) => store.subscribe(listener), [store]);
  // `getView` must return the same object until something changes, or React would keep rendering.
  const view = useSyncExternalStore(subscribe, () => store.getView());
  const dispatch = useCallback(
    (intent: T["intent"], options?: DispatchOptions) => store.dispatch(intent, options),
    [store],
  );
  // `project` runs on each render and its result is not cached.
  const { snapshot } = view;
  return {
    ...view,
    projection: project ? project(view.state) : (view.state as Projection),
    observedRevision: snapshot.kind === "available" ? snapshot.observedRevision : undefined,
    dispatch,
  };
}
