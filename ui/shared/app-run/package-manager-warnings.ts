/*
 * Keeps the package manager warning to show for each app and offers it to React through a provider
 * and hooks. A new warning passes two gates, the set of dismissed apps and the rank of the warning
 * already shown, before it reaches the app's store. Clearing removes the warning alone, while a
 * dismissal also blocks later ones until the app is reset.
 */
import { useState } from "react";
import { SnapshotStore } from "#bridge/shared/state/snapshot-store.ts";
import { useEntityDeletedHandler } from "#ui/base/services/entity-disposal.tsx";
import { useKeyedSnapshot } from "#ui/base/hooks/store-hooks.ts";
import { KeyedControllerHost } from "#ui/machines/keyed-controller-host.ts";
import { createManagerProvider } from "#ui/machines/manager-provider.tsx";

export interface PackageManagerWarning {
  kind: "pnpm-migration" | "release-age";
  message: string;
  appId: number;
}

/** A warning gives way only to one that matters as much. */
const priorities = { "pnpm-migration": 1, "release-age": 2 };

/** At most one warning for each app. */
export class PackageManagerWarningManager {
  readonly #stores = new KeyedControllerHost(
    (_appId: number) => new SnapshotStore<PackageManagerWarning | null>(null),
  );
  readonly #dismissedAppIds = new Set<number>();

  readonly setWarning = (appId: number, warning: Omit<PackageManagerWarning, "appId">): void => {
    if (this.#dismissedAppIds.has(appId)) return;
    const current = this.getSnapshot(appId);
    // Release-age over pnpm-migration is 2 > 1, so the old one stays; equal ranks fall through and
    // the newer message wins.
    if (current && priorities[current.kind] > priorities[warning.kind]) return;
    this.#stores.ensure(appId).setState({ ...warning, appId });
  };

  clear(appId: number): void {
    this.#stores.disposeKey(appId);
  }

  /** The user wants to receive no more of this app. */
  dismiss(appId: number): void {
    // Unlike clear, this outlasts the warning: setWarning returns early for the app from now on.
    this.#dismissedAppIds.add(appId);
    this.clear(appId);
  }

  /**
   * An arrow field, because it is handed over unbound as the handler for deleted apps.
   */
  readonly clearAllForApp = (appId: number): void => {
    this.#dismissedAppIds.delete(appId);
    this.clear(appId);
  };

  getSnapshot(appId: number): PackageManagerWarning | null {
    return this.#stores.get(appId)?.getSnapshot() ?? null;
  }

  subscribeKey(appId: number, listener: () => void): () => void {
    return this.#stores.subscribeKey(appId, listener);
  }

  dispose(): void {
    this.#dismissedAppIds.clear();
    this.#stores.dispose();
  }
}

const packageManagerWarning = createManagerProvider<PackageManagerWarningManager>({
  name: "PackageManagerWarning",
  // The initializer function makes one manager on the first render and keeps it for later ones.
  useOwnedManager: () => useState(() => new PackageManagerWarningManager())[0],
  useOnMount: (manager) => useEntityDeletedHandler("app", manager.clearAllForApp),
});

export const PackageManagerWarningProvider = packageManagerWarning.Provider;
export const usePackageManagerWarningManager = packageManagerWarning.useManager;

/** Nothing where no app is open. */
export function usePackageManagerWarning(appId: number | null): PackageManagerWarning | null {
  return useKeyedSnapshot(usePackageManagerWarningManager(), appId ?? noApp);
}

/** The id of no app. */
const noApp = 0;
