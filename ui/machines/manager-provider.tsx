import { createContext, type ReactNode, use, useEffect, useState } from "react";

/** A service that lives as long as the provider that hands it to the views below. */
export interface Manager {
  start?(): void;
  stop?(): void;
  dispose(): void;
}

/** The manager starts and ends with the view; a view that comes right back keeps it. */
export function useManagerLifecycle(manager: Manager): void {
  const [mounts] = useState(() => new Map<Manager, number>());
  useEffect(() => {
    const mount = (mounts.get(manager) ?? 0) + 1;
    mounts.set(manager, mount);
    manager.start?.();
    return () => {
      manager.stop?.();
      queueMicrotask(() => {
        if (mounts.get(manager) !== mount) return;
        mounts.delete(manager);
        manager.dispose();
      });
    };
  }, [manager, mounts]);
}

export interface ManagerProviderOptions<M extends Manager, Props> {
  /** "Chat" gives the error "useChatManager requires ChatProvider". */
  name: string;
  /** Makes the provider's own manager; it has to be the same one in every render. */
  useOwnedManager(props: Props): M;
  /** Runs while the provider is mounted. */
  useOnMount?(manager: M): void;
}

/** The provider takes a `manager` that somebody else has made, or the properties to make one. */
export function createManagerProvider<M extends Manager, Props extends object = object>({
  name,
  useOwnedManager,
  useOnMount = () => {},
}: ManagerProviderOptions<M, Props>) {
  const Context = createContext<M | null>(null);

  function Mounted({ manager, children }: { manager: M; children: ReactNode }) {
    useManagerLifecycle(manager);
    useOnMount(manager);
    return <Context value={manager}>{children}</Context>;
  }

  function Owner({ own, children }: { own: Props; children: ReactNode }) {
    return <Mounted manager={useOwnedManager(own)}>{children}</Mounted>;
  }

  function Provider({ children, ...props }: ({ manager: M } | Props) & { children: ReactNode }) {
    return "manager" in props ? (
      <Mounted manager={props.manager}>{children}</Mounted>
    ) : (
      <Owner own={props as Props}>{children}</Owner>
    );
  }

  function useManager(): M {
    const manager = use(Context);
    if (!manager) throw new Error(`use${name}Manager requires ${name}Provider`);
    return manager;
  }

  return { Provider, useManager };
}
